"""Lets libtiff judge the TIFF library: we read what it writes, and it reads what we write. What becomes of its
files in PDF, poppler shows.

    judgetiff.py IMGTOOL
"""
import pathlib
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parent.parent / "base"))
from judging import HEIGHT, WIDTH, expect, picture, read_strips, run, write_tiff  # noqa: E402

TOOL = sys.argv[1]
STRIPS = [["-s", "-r", 16], ["-s", "-r", HEIGHT], ["-t", "-w", 64, "-l", 32]]
PLANES = [["-p", "separate", *layout] for layout in STRIPS]
KINDS = [  # samples, bits, libtiff's codings, layouts, our compressions
    (1, 1, ["none", "packbits", "g3:1d", "g3:2d:fill", "g4"], STRIPS, [1, 2, 3, 4, 5, 8, 32773]),
    (3, 8, ["none", "lzw", "zip:2", "packbits"], STRIPS + PLANES, [1, 5, 8, 32773]),
    (3, 16, ["none", "lzw:2", "packbits"], STRIPS, [1, 5]),
]


def pixels_of(path, folder):
    back = folder / "back.tif"
    run("tiffcp", "-B", "-f", "msb2lsb", "-c", "none", "-s", "-r", HEIGHT, "-p", "contig", path, back)
    return b"".join(read_strips(back))


def judge(folder):
    plain, coded, ours = folder / "plain.tif", folder / "coded.tif", folder / "ours.tif"
    for samples, bits, codings, layouts, compressions in KINDS:
        pixels = picture((WIDTH * samples * bits + 7) // 8)
        if bits == 1:  # what lies behind the last pixel doesn't count
            row = len(pixels) // HEIGHT
            pixels = b"".join(pixels[i:i + row - 1] + bytes([pixels[i + row - 1] & 0xF0])
                              for i in range(0, len(pixels), row))
        write_tiff(plain, pixels, samples, bits, 1)
        cases = [(coding, layout) for coding in codings for layout in layouts]
        for i, (coding, layout) in enumerate(cases):
            order = ["-B", "-L"][i % 2], "-f", ["msb2lsb", "lsb2msb"][i // 2 % 2]
            what = "%s %s, %d samples of %d bits" % (coding, [*order, *layout], samples, bits)
            run("tiffcp", "-c", coding, *order, *layout, plain, coded)
            run(TOOL, "recode", coded, ours, 1)
            expect(pixels_of(ours, folder) == pixels, "read: " + what)
            if bits == 8:
                run(TOOL, "import", coded, folder / "page.pdf")
                run("pdfimages", folder / "page.pdf", folder / "page")
                expect((folder / "page-000.ppm").read_bytes().endswith(pixels), "imported: " + what)
            if layout in STRIPS[:2]:  # from others libtiff's program can't always make one strip
                run(TOOL, "copy", coded, ours)
                expect(pixels_of(ours, folder) == pixels, "copied: " + what)
        for compression in compressions:
            run(TOOL, "recode", plain, ours, compression)
            expect(pixels_of(ours, folder) == pixels, "written: compression %d, %d bits" % (compression, bits))


with tempfile.TemporaryDirectory() as name:
    judge(pathlib.Path(name))
