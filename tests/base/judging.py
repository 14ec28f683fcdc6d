"""What the judges of our filters share: running programs, pictures, and TIFF files as boxes for coded rows."""
import random
import struct
import subprocess
import sys

WIDTH, HEIGHT = 300, 70


def run(*command, data=b"", check=True):
    return subprocess.run([str(c) for c in command], input=data, capture_output=True, check=check).stdout


def expect(equal, what):
    if not equal:
        sys.exit("differs: " + what)


def picture(bytes_per_row):
    """Rows that resemble each other, with some noise."""
    chance = random.Random(1)
    row = bytearray(chance.randbytes(bytes_per_row))
    rows = b""
    for _ in range(HEIGHT):
        for _ in range(bytes_per_row // 8):
            row[chance.randrange(bytes_per_row)] = chance.randrange(256)
        rows += row
    return rows


def write_tiff(path, strip, colors, bits, compression, more_tags=()):
    """Big-endian, as PDF wants 16-bit samples; one strip."""
    tags = [(256, 4, [WIDTH]), (257, 4, [HEIGHT]), (258, 3, [bits] * colors), (259, 3, [compression]),
            (262, 3, [2 if colors == 3 else 1]), (273, 4, [0]), (277, 3, [colors]), (278, 4, [HEIGHT]),
            (279, 4, [len(strip)]), *more_tags]
    tags.sort()
    extra, entries = b"", b""
    end = 8 + 2 + 12 * len(tags) + 4
    room = sum(2 * len(v) for _, t, v in tags if t == 3 and len(v) > 2)
    for tag, kind, values in tags:
        if tag == 273:
            values = [end + room]
        data = b"".join(struct.pack(">H" if kind == 3 else ">I", v) for v in values)
        if len(data) > 4:
            data, extra = struct.pack(">I", end + len(extra)), extra + data
        entries += struct.pack(">HHI", tag, kind, len(values)) + data.ljust(4, b"\0")
    path.write_bytes(struct.pack(">2sHIH", b"MM", 42, 8, len(tags)) + entries + bytes(4) + extra + strip)


def read_strips(path):
    data = path.read_bytes()
    offset = struct.unpack_from(">I", data, 4)[0]
    tags = {}
    for i in range(struct.unpack_from(">H", data, offset)[0]):
        tag, kind, count, value = struct.unpack_from(">HHII", data, offset + 2 + 12 * i)
        letter = {3: "H", 4: "I"}.get(kind)
        if not letter:
            continue
        size = struct.calcsize(letter) * count
        start = offset + 2 + 12 * i + 8 if size <= 4 else value
        tags[tag] = struct.unpack_from(">%d%s" % (count, letter), data, start)
    return [data[at:at + size] for at, size in zip(tags[273], tags[279])]
