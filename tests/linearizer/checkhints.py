#!/usr/bin/env python3
"""Recomputes the hint tables of linearized files from the files themselves (ISO 32000-1, annex F).

    checkhints.py FILE...

Prints one line for each file whose tables lead a reader anywhere but to the objects of the page it asks for, and ends
with 1 then. Reads plain files with classic cross-references, as the linearizer writes them.
"""
import re
import sys
import zlib

TOKEN = re.compile(rb"""
    \s+ | %[^\r\n]* |
    (?P<reference>\d+\s+\d+\s+R(?![A-Za-z])) |
    (?P<name>/[^\s()<>\[\]{}/%]*) |
    (?P<hex><[0-9A-Fa-f\s]*>) |
    (?P<mark><<|>>|\[|\]) |
    (?P<string>\() |
    (?P<word>[^\s()<>\[\]{}/%]+) |
    (?P<other>.)""", re.VERBOSE | re.DOTALL)


class Fault(Exception):
    pass


def expect(found, computed, what):
    if found != computed:
        raise Fault(f"{what}: {found} in the file, {computed} computed")


def skip_string(text, at):
    depth = 1
    while depth:
        if text[at:at + 1] == b"\\":
            at += 2
            continue
        depth += {b"(": 1, b")": -1}.get(text[at:at + 1], 0)
        at += 1
        if at > len(text):
            raise Fault("a string without an end")
    return at


def parse(text, at=0):
    """One value: dictionaries and lists as such, references as integers, everything else as bytes."""
    stack = [[]]
    while True:
        match = TOKEN.match(text, at)
        if not match:
            raise Fault("an object without an end")
        at = match.end()
        kind, token = match.lastgroup, match.group()
        if not kind:
            continue
        if kind == "mark" and token in (b"<<", b"["):
            stack.append([])
            continue
        if kind == "mark":
            items = stack.pop()
            value = dict(zip(items[::2], items[1::2])) if token == b">>" else items
        elif kind == "string":
            end = skip_string(text, at)
            value, at = text[at - 1:end], end
        else:
            value = int(token.split()[0]) if kind == "reference" else token
        stack[-1].append(value)
        if len(stack) == 1:
            return value, at


class Bits:
    def __init__(self, data):
        self.data, self.at = data, 0

    def take(self, width):
        first, end = self.at // 8, (self.at + width + 7) // 8
        if end > len(self.data):
            raise Fault("a hint table without an end")
        value = int.from_bytes(self.data[first:end], "big") >> (end * 8 - self.at - width)
        self.at += width
        return value & ((1 << width) - 1)

    def column(self, count, width, least=0):
        """Each item's values for all pages start at a byte boundary."""
        values = [self.take(width) + least for _ in range(count)]
        self.at = (self.at + 7) // 8 * 8
        return values


class File:
    def __init__(self, data):
        self.data = data
        self.offsets = {}
        start = int(re.findall(rb"startxref\s+(\d+)", data)[-1])
        self.trailer = self.read_section(start)
        self.read_section(int(self.trailer[b"/Prev"]))
        xrefs = [match.start() for match in re.finditer(rb"(?<!start)xref\r\n", data)]
        ends = sorted([*self.offsets.values(), *xrefs])
        self.ends = dict(zip(ends, ends[1:]))
        self.values = {}

    def read_section(self, at):
        match = re.compile(rb"xref\r\n(\d+) (\d+)\r\n").match(self.data, at)
        if not match:
            raise Fault(f"no cross-references at {at}")
        first, count, row = int(match[1]), int(match[2]), match.end()
        for number in range(first, first + count):
            if self.data[row + 17:row + 18] == b"n":
                self.offsets[number] = int(self.data[row:row + 10])
            row += 20
        return parse(self.data, row + len("trailer"))[0]

    def get(self, number):
        if number not in self.values:
            at = self.offsets[number]
            head = re.compile(rb"(\d+) 0 obj").match(self.data, at)
            expect(head and int(head[1]), number, f"the object at {at}")
            self.values[number] = parse(self.data, head.end())
        return self.values[number][0]

    def get_stream(self, number):
        length = int(self.get(number)[b"/Length"])
        start = self.data.index(b"stream\r\n", self.values[number][1]) + 8
        return self.data[start:start + length]

    def length(self, number):
        return self.ends[self.offsets[number]] - self.offsets[number]


def get_references(value, found):
    """What a page needs: nothing above it, nor the other parts of an article that runs through it."""
    if isinstance(value, int):
        found.append(value)
    elif isinstance(value, list):
        for item in value:
            get_references(item, found)
    elif isinstance(value, dict):
        is_bead = {b"/N", b"/V", b"/R"} <= value.keys() and isinstance(value[b"/V"], int)
        for key, item in value.items():
            if key not in (b"/Parent", b"/Prev") and not (is_bead and key in (b"/N", b"/V", b"/T")):
                get_references(item, found)
    return found


def is_page(value):
    return isinstance(value, dict) and value.get(b"/Type") in (b"/Page", b"/Pages")


def collect_needs(file, page):
    needs, waiting = set(), [page]
    catalog = file.trailer[b"/Root"]
    while waiting:
        number = waiting.pop()
        if number in needs or number == catalog or number not in file.offsets or (number != page and is_page(file.get(number))):
            continue
        needs.add(number)
        waiting += get_references(file.get(number), [])
    return needs


def list_pages(file, number):
    for kid in file.get(number)[b"/Kids"]:
        if file.get(kid)[b"/Type"] == b"/Pages":
            yield from list_pages(file, kid)
        else:
            yield kid


def check(data):
    file = File(data)
    number = int(re.search(rb"(\d+) 0 obj", data)[1])
    linearized = file.get(number)
    pages = list(list_pages(file, file.get(file.trailer[b"/Root"])[b"/Pages"]))
    hint_start, hint_length = (int(part) for part in linearized[b"/H"])
    expect(int(linearized[b"/L"]), len(data), "the file's length")
    expect(int(linearized[b"/N"]), len(pages), "the number of pages")
    expect(int(linearized[b"/O"]), pages[0], "/O")
    first_row = re.compile(rb"xref\r\n0 \d+\r\n").match(data, int(file.trailer[b"/Prev"])).end()
    expect(int(linearized[b"/T"]), first_row - 1, "/T")

    hint_number = next(n for n, offset in file.offsets.items() if offset == hint_start)
    expect(hint_length, file.length(hint_number), "the length of the hint stream")
    hints = zlib.decompress(file.get_stream(hint_number))

    def locate(position):
        """Positions in the tables leave out the hint stream."""
        return position + hint_length if position >= hint_start else position

    bits = Bits(hints)
    least_count, first_position, count_width, least_length, length_width = (bits.take(w) for w in (32, 32, 16, 32, 16))
    bits.take(48)
    bits.take(48)
    shared_width, identifier_width, numerator_width = (bits.take(16) for _ in range(3))
    bits.take(16)
    counts = bits.column(len(pages), count_width, least_count)
    lengths = bits.column(len(pages), length_width, least_length)
    shared_counts = bits.column(len(pages), shared_width)
    identifiers = bits.column(sum(shared_counts), identifier_width)
    bits.column(sum(shared_counts), numerator_width)

    bits = Bits(hints[int(file.get(hint_number)[b"/S"]):])
    shared_first, shared_position, first_page_entries, entries, _, least_size, size_width = (
        bits.take(w) for w in (32, 32, 32, 32, 16, 32, 16))
    sizes = bits.column(entries, size_width, least_size)
    expect(locate(first_position), file.offsets[pages[0]], "the position of the first page")
    expect(counts[0], first_page_entries, "the objects of the first page")
    shared = [pages[0] + i for i in range(first_page_entries)]
    shared += [shared_first + i for i in range(entries - first_page_entries)]
    if entries > first_page_entries:
        expect(locate(shared_position), file.offsets[shared_first], "the position of the shared objects")
    for size, owner in zip(sizes, shared):
        expect(size, file.length(owner), f"the length of shared object {owner}")

    first = 1
    for index, page in enumerate(pages):
        own = range(page, page + counts[0]) if index == 0 else range(first, first + counts[index])
        expect(own[0], page, f"the first object of page {index + 1}")
        expect(lengths[index], sum(file.length(n) for n in own), f"the length of page {index + 1}")
        names = identifiers[:shared_counts[index]]
        del identifiers[:shared_counts[index]]
        needs = collect_needs(file, page)
        given = set(own) | {shared[i] for i in names}
        if index == 0:
            needs |= given & set(collect_outlines(file))
        expect(sorted(given - needs), [], f"objects that page {index + 1} doesn't need")
        expect(sorted(needs - given), [], f"objects missing from page {index + 1}")
        if index > 0:
            first += counts[index]


def collect_outlines(file):
    outlines = file.get(file.trailer[b"/Root"]).get(b"/Outlines")
    return collect_needs(file, outlines) if isinstance(outlines, int) else set()


def main():
    failed = False
    for path in sys.argv[1:]:
        with open(path, "rb") as file:
            data = file.read()
        try:
            check(data)
        except (Fault, KeyError, IndexError, TypeError, ValueError, zlib.error) as fault:
            print(f"{path}: {type(fault).__name__}: {fault}"[:400])
            failed = True
    return failed


if __name__ == "__main__":
    sys.exit(main())
