"""Lets other programs judge the image filters: they read what we write, and we read what they write.

    judgeimages.py IMAGETOOL
"""
import pathlib
import random
import sys
import tempfile

from judging import HEIGHT, WIDTH, expect, read_strips, run, write_tiff

TOOL = sys.argv[1]
ROW = (WIDTH + 7) // 8


def tool(direction, name, data, **settings):
    return run(TOOL, direction, name, *("%s=%d" % pair for pair in settings.items()), data=data)


def bitonal_picture():
    """Blobs, so that most rows resemble the one above; empty rows; a black right edge."""
    chance = random.Random(1)
    rows = [[0] * WIDTH for _ in range(HEIGHT)]
    for _ in range(40):
        x, y, size = chance.randrange(WIDTH), chance.randrange(5, HEIGHT), chance.randrange(1, 15)
        for dy in range(min(size, HEIGHT - y)):
            for dx in range(min(2 * size - dy, WIDTH - x)):
                rows[y + dy][x + dx] ^= 1
    for row in rows[20:30]:
        row[-3:] = [1, 1, 1]
    return b"".join(int("".join(map(str, row)).ljust(8 * ROW, "0"), 2).to_bytes(ROW, "big") for row in rows)


def smooth_picture(components):
    return bytes((x * (c + 1) + y * (3 - c)) // 4 % 256 if x // 32 + y // 32 & 1 else 60 * c
                 for y in range(HEIGHT) for x in range(WIDTH) for c in range(components))


def write_pnm(path, pixels, components):
    path.write_bytes(b"P%d\n%d %d\n255\n" % (5 if components == 1 else 6, WIDTH, HEIGHT) + pixels)


def pnm_pixels(data, components):
    return data[-WIDTH * HEIGHT * components:]


def expect_close(ours, theirs, tolerance, what):
    expect(len(ours) == len(theirs) and max(abs(a - b) for a, b in zip(ours, theirs)) <= tolerance, what)


def judge_fax(folder):
    pixels = bitonal_picture()
    plain, coded, back = folder / "plain.tif", folder / "coded.tif", folder / "back.tif"
    write_tiff(plain, pixels, 1, 1, 1)
    kinds = [  # as tiffcp calls it, TIFF's compression and options, and our parameters
        ("g3:1d", 3, 0, {"EndOfLine": 1}),
        ("g3:1d:fill", 3, 4, {"EndOfLine": 1, "IsRowAligned": 1}),
        ("g3:2d", 3, 1, {"K": 4, "EndOfLine": 1}),
        ("g3:2d:fill", 3, 5, {"K": 4, "EndOfLine": 1, "IsRowAligned": 1}),
        ("g4", 4, 0, {"K": -1}),
        (None, 2, 0, {"IsRowAligned": 1, "EndOfBlock": 0}),
    ]
    for name, compression, options, settings in kinds:
        settings.update(Columns=WIDTH, BlackIs1=1)
        for low_bit_first in 0, 1:
            settings["IsLowBitFirst"] = low_bit_first
            tags = [(266, 3, [1 + low_bit_first])]
            if compression == 3:
                tags.append((292, 4, [options]))
            write_tiff(coded, tool("encode", "fax", pixels, **settings), 1, 1, compression, tags)
            run("tiffcp", "-B", "-f", "msb2lsb", "-c", "none", "-r", HEIGHT, coded, back)
            expect(b"".join(read_strips(back)) == pixels, "our %s read by libtiff" % (name or "Huffman"))
            if name:
                order = "lsb2msb" if low_bit_first else "msb2lsb"
                run("tiffcp", "-B", "-f", order, "-c", name, "-r", 30, plain, coded)
                rows = b""
                for strip, count in zip(read_strips(coded), (30, 30, 10)):
                    rows += tool("decode", "fax", strip, **settings)[:count * ROW]
                expect(rows == pixels, name + " from libtiff")


def judge_jpeg(folder):
    source, jpeg, back = folder / "source.pnm", folder / "picture.jpg", folder / "back.pnm"
    for components in 1, 3:
        pixels = smooth_picture(components)
        write_pnm(source, pixels, components)
        color = "-rgb" if components == 3 else "-grayscale"
        for options in [], ["-progressive"], [color], ["-arithmetic"], ["-restart", "1"], ["-quality", "30"]:
            run("cjpeg", *options, "-outfile", jpeg, source)
            theirs = pnm_pixels(run("djpeg", jpeg), components)
            expect_close(tool("decode", "dct", jpeg.read_bytes()), theirs, 2, "JPEG from cjpeg %s" % options)
        # However a progressive picture is cut behind its first scan, it is whole but less sharp. Our tool
        # tells that by its exit code, as of all damaged data.
        whole = run("cjpeg", "-progressive", source)
        for size in range(len(whole) // 3, len(whole), 97):
            rows = run(TOOL, "decode", "dct", data=whole[:size], check=False)
            expect(len(rows) == len(pixels), "size of a cut progressive JPEG")
        rows = run(TOOL, "decode", "dct", data=whole[:len(whole) - 30], check=False)
        expect_close(rows, tool("decode", "dct", whole), 40, "a cut progressive JPEG")
        ours = tool("encode", "dct", pixels, Width=WIDTH, Height=HEIGHT, Components=components,
                    ColorSpace=1 if components == 1 else 2, Quality=90)
        jpeg.write_bytes(ours)
        run("cjpeg", "-quality", "90", "-outfile", back, source)
        ours, theirs = (pnm_pixels(run("djpeg", file), components) for file in (jpeg, back))
        expect_close(ours, theirs, 2, "our JPEG read by djpeg")


def judge_jbig2(folder):
    pixels = bitonal_picture()
    inverted = bytes(byte ^ 255 for byte in pixels)
    stream, back = folder / "picture.jb2", folder / "back.pbm"
    stream.write_bytes(tool("encode", "jbig2", inverted, Width=WIDTH, Height=HEIGHT))
    run("jbig2dec", "-e", "-t", "pbm", "-o", back, stream)
    expect(back.read_bytes()[-len(pixels):] == pixels, "our JBIG2 read by jbig2dec")


def judge_jpeg2000(folder):
    source, coded, back = folder / "source.ppm", folder / "picture.jp2", folder / "back.ppm"
    pixels = smooth_picture(3)
    write_pnm(source, pixels, 3)
    for options, tolerance in ([], 0), (["-t", "64,32"], 0), (["-I", "-r", "10"], 2), (["-mct", "0"], 0):
        run("opj_compress", "-i", source, "-o", coded, *options)
        run("opj_decompress", "-i", coded, "-o", back)
        expect_close(tool("decode", "jpx", coded.read_bytes()), pnm_pixels(back.read_bytes(), 3), tolerance,
                     "JPEG 2000 from OpenJPEG %s" % options)
    coded.write_bytes(tool("encode", "jpx", pixels, Width=WIDTH, Height=HEIGHT, Components=3, ColorSpace=1,
                           BitsPerComponent=8))
    run("opj_decompress", "-i", coded, "-o", back)
    expect(pnm_pixels(back.read_bytes(), 3) == pixels, "our JPEG 2000 read by OpenJPEG")


with tempfile.TemporaryDirectory() as name:
    judge_fax(pathlib.Path(name))
    judge_jpeg(pathlib.Path(name))
    judge_jbig2(pathlib.Path(name))
    judge_jpeg2000(pathlib.Path(name))
