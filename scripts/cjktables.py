#!/usr/bin/env python3
"""Turns the character maps in fonts/formats/cjktables.txt into the tables of cjktables.cpp.

With --check it writes nothing and fails when the tables are out of date. With --derive FOLDER it first makes
cjktables.txt anew from the published CMap resources, laid out as Debian's poppler-data installs them in
/usr/share/poppler/cMap.
"""
import pathlib
import re
import sys

FOLDER = pathlib.Path(__file__).resolve().parent.parent / "fonts/formats"
SOURCE = FOLDER / "cjktables.txt"
TABLE = FOLDER / "cjktables.inc"

# The character collections of ISO 32000-1, 9.7.5.2 with their last CID there, and the CMaps that use them.
COLLECTIONS = {
    "CNS1": (19087, """B5pc-H B5pc-V CNS-EUC-H CNS-EUC-V ETHK-B5-H ETHK-B5-V ETen-B5-H ETen-B5-V ETenms-B5-H
        ETenms-B5-V HKdla-B5-H HKdla-B5-V HKdlb-B5-H HKdlb-B5-V HKgccs-B5-H HKgccs-B5-V HKm314-B5-H
        HKm314-B5-V HKm471-B5-H HKm471-B5-V HKscs-B5-H HKscs-B5-V UniCNS-UCS2-H UniCNS-UCS2-V UniCNS-UTF16-H
        UniCNS-UTF16-V"""),
    "GB1": (30283, """GB-EUC-H GB-EUC-V GBK-EUC-H GBK-EUC-V GBK2K-H GBK2K-V GBKp-EUC-H GBKp-EUC-V GBT-EUC-H
        GBT-EUC-V GBpc-EUC-H GBpc-EUC-V UniGB-UCS2-H UniGB-UCS2-V UniGB-UTF16-H UniGB-UTF16-V"""),
    "Japan1": (23057, """83pv-RKSJ-H 90ms-RKSJ-H 90ms-RKSJ-V 90msp-RKSJ-H 90msp-RKSJ-V 90pv-RKSJ-H Add-RKSJ-H
        Add-RKSJ-V EUC-H EUC-V Ext-RKSJ-H Ext-RKSJ-V H UniJIS-UCS2-H UniJIS-UCS2-HW-H UniJIS-UCS2-HW-V
        UniJIS-UCS2-V UniJIS-UTF16-H UniJIS-UTF16-V V"""),
    "Korea1": (18351, """KSC-EUC-H KSC-EUC-V KSCms-UHC-H KSCms-UHC-HW-H KSCms-UHC-HW-V KSCms-UHC-V KSCpc-EUC-H
        UniKS-UCS2-H UniKS-UCS2-V UniKS-UTF16-H UniKS-UTF16-V"""),
}


# --- From the published resources to cjktables.txt ---

HEAD = """\
# The predefined CMaps and character collections of ISO 32000-1, 9.7.5.2.
# Made by scripts/cjktables.py --derive from the CMap resources, whose notice follows.
#
{notice}
#
# "cmap NAME COLLECTION PARENT" starts a CMap; PARENT, or -, has the mappings that it doesn't name itself.
# "codes FIRST-LAST ..." are its code space ranges, "undefined FIRST-LAST:CID" those without characters, which
# have one CID for all. Each other line starts with all bytes of its codes but the
# last (- when there are none); then last bytes and their CIDs: FIRST-LAST:CID.
# "collection NAME" starts the characters of a collection, in lines of the same kind: last byte of the
# CID and characters as UTF-16.
"""


def read_blocks(text, kinds):
    for block in re.findall(rf"begin(?:{kinds})\b(.*?)\bend(?:{kinds})\b", text, re.S):
        yield from block.strip().splitlines()


def read_cmap(text, last_cid):
    """CIDs by length of the code and code."""
    cids = {}
    for line in read_blocks(text, "cidrange|cidchar"):
        *codes, cid = line.split()
        first, last = int(codes[0][1:-1], 16), int(codes[-1][1:-1], 16)
        for code in range(first, min(last, first + last_cid - int(cid)) + 1):
            cids[len(codes[0]) // 2 - 1, code] = int(cid) + code - first
    return cids


def read_characters(text, last_cid):
    characters = {}
    for line in read_blocks(text, "bfrange|bfchar"):
        *codes, units = re.findall(r"<(\w+)>", line)
        for cid in range(int(codes[0], 16), min(int(codes[-1], 16), last_cid) + 1):
            characters[2, cid] = f"{int(units, 16) + cid - int(codes[0], 16):0{len(units)}X}"
    return characters


def write_rows(mappings, are_continued):
    """Lines of at most 110 columns; neighbours whose values go on are written as one range."""
    runs = []
    for (length, code), value in sorted(mappings.items()):
        if runs:
            first, last, first_value = runs[-1]
            if last == (length, code - 1) and code & 0xFF and are_continued(first_value, value, code - first[1]):
                runs[-1][1] = (length, code)
                continue
        runs.append([(length, code), (length, code), value])
    lines = []
    for (length, first), (_, last), value in runs:
        row = f"{first >> 8:0{2 * length - 2}X}" if length > 1 else "-"
        item = f" {first & 0xFF:02X}" + (f"-{last & 0xFF:02X}" if last > first else "") + f":{value}"
        if not lines or not lines[-1].startswith(row + " ") or len(lines[-1]) + len(item) > 110:
            lines.append(row)
        lines[-1] += item
    return lines


def derive(folder):
    notice = None
    lines = []
    for collection, (last_cid, names) in COLLECTIONS.items():
        for name in names.split():
            text = (folder / f"Adobe-{collection}" / name).read_text(encoding="latin-1")
            notice = notice or re.findall(r"^%%Copyright: ?(.*)$", text, re.M)
            parent = re.search(r"/(\S+)\s+usecmap", text)
            lines.append(f"cmap {name} {collection} {parent[1] if parent else '-'}")
            spaces = [f"{first}-{last}" for line in read_blocks(text, "codespacerange")
                      for first, last in re.findall(r"<(\w+)>\s*<(\w+)>", line)]
            if spaces:
                lines.append(" ".join(["codes", *spaces]))
            for line in read_blocks(text, "notdefrange"):
                lines.append("undefined {}-{}:{}".format(*re.findall(r"\w+", line)))
            lines += write_rows(read_cmap(text, last_cid), lambda first, value, step: value == first + step)
    for collection, (last_cid, _) in COLLECTIONS.items():
        text = (folder / f"Adobe-{collection}" / f"Adobe-{collection}-UCS2").read_text(encoding="latin-1")
        lines.append(f"collection {collection}")
        lines += write_rows(read_characters(text, last_cid), lambda first, value, step:
                            len(first) == len(value) == 4 and int(value, 16) == int(first, 16) + step)
    notice = "\n".join("# " + line if line.strip() else "#" for line in notice)
    SOURCE.write_text(HEAD.format(notice=notice) + "\n".join([*lines, ""]), encoding="ascii")


# --- From cjktables.txt to the tables ---


def number(value):
    """Digits as ReadNumber of cjktables.cpp takes them: the last one tells that it is the last."""
    text = chr(ord("]") + value % 34)
    value //= 34
    while value:
        text = chr(ord("#") + value % 28) + text
        value //= 28
    return text


def signed(value):
    return number(2 * value if value >= 0 else -2 * value - 1)


def read_source():
    """Lists of lines that belong together, as words."""
    tables = []
    for line in SOURCE.read_text(encoding="ascii").splitlines():
        words = line.split()
        if words and words[0] in ("cmap", "collection"):
            tables.append([])
        if words and words[0] != "#":
            tables[-1].append(words)
    return tables


def read_rows(rows):
    """(length, first code, last code, value) of all ranges."""
    for prefix, *items in rows:
        length, high = (1, 0) if prefix == "-" else (len(prefix) // 2 + 1, int(prefix, 16) << 8)
        for item in items:
            codes, value = item.split(":")
            first, last = codes.split("-") if "-" in codes else (codes, codes)
            yield length, high | int(first, 16), high | int(last, 16), value


def write_ranges(ranges):
    """Each as its distance from the one before, since neighbours have mostly near values."""
    text = number(len(ranges))
    code = value = 0
    for first, last, start in ranges:
        text += number(2 * (first - code) + (last > first))
        if last > first:
            text += number(last - first - 1)
        text += signed(start - value)
        code, value = last + 1, start + last - first + 1
    return text


def write_cmap(rows):
    spaces = [re.split("[-:]", space) for keyword in ("codes", "undefined") for row in rows
              if row[0] == keyword for space in row[1:]]
    text = ""
    for size in (2, 3):
        text += number(sum(len(space) == size for space in spaces))
        for first, last, *cid in (space for space in spaces if len(space) == size):
            text += number(len(first) // 2) + number(int(first, 16)) + number(int(last, 16))
            text += number(int(cid[0])) if cid else ""
    ranges = list(read_rows(row for row in rows if row[0] not in ("codes", "undefined")))
    for length in (1, 2, 3, 4):
        text += write_ranges([(first, last, int(cid)) for size, first, last, cid in ranges if size == length])
    return text


def write_collection(rows):
    ranges = list(read_rows(rows))
    text = write_ranges([(first, last, int(units, 16)) for _, first, last, units in ranges if len(units) == 4])
    strings = [(cid, units) for _, cid, _, units in ranges if len(units) > 4]
    text += number(len(strings))
    previous = 0
    for cid, units in strings:
        text += number(cid - previous) + number(len(units) // 4)
        text += "".join(number(int(units[i:i + 4], 16)) for i in range(0, len(units), 4))
        previous = cid
    return text


def literal(text):
    return "\n".join(f'"{text[start:start + 108]}"' for start in range(0, len(text), 108))


def make_tables():
    cmaps, collections = [], []
    for (kind, name, *more), *rows in read_source():
        if kind == "cmap":
            parent = "" if more[1] == "-" else more[1]
            cmaps.append((name, f'{{"{name}", "{more[0]}", "{parent}",\n{literal(write_cmap(rows))}}},'))
        else:
            collections.append(f'{{"{name}",\n{literal(write_collection(rows))}}},')
    return "\n".join(["// Generated by scripts/cjktables.py.",
                      "constexpr CPackedCMap kPackedCMaps[] = {", *(text for _, text in sorted(cmaps)), "};",
                      "constexpr CPackedCollection kPackedCollections[] = {", *collections, "};", ""])


def main():
    arguments = sys.argv[1:]
    if arguments[:1] == ["--derive"]:
        derive(pathlib.Path(arguments[1]))
    text = make_tables()
    if arguments != ["--check"]:
        TABLE.write_text(text, encoding="ascii")
    elif TABLE.read_text(encoding="ascii") != text:
        sys.exit(f"{TABLE.name} is out of date")


if __name__ == "__main__":
    main()
