"""Lets other programs judge the image files: they see in ours what we see, and we see in theirs what they put there.

    judgecodecs.py IMGTOOL
"""
import pathlib
import sys
import tempfile

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parent.parent / "base"))
from judging import HEIGHT, WIDTH, expect, picture, run  # noqa: E402

TOOL = sys.argv[1]
# The size of the page is in whole points: 70 rows of 96 to the inch have 53.
GHOSTSCRIPT = ["gs", "-q", "-dSAFER", "-dBATCH", "-dNOPAUSE", "-dEPSCrop", "-r96x%f" % (72 * HEIGHT / 53),
               "-sDEVICE=ppmraw", "-sOutputFile=-"]
JUDGES = [  # ending, anymaps that it can hold, a decoder and an encoder, whether nothing is lost
    ("png", "456", ["pngtopnm"], ["pnmtopng"], True),
    ("png", "6", ["pngtopnm"], ["pnmtopng", "-interlace"], True),
    ("bmp", "456", ["bmptopnm"], ["ppmtobmp"], True),
    ("gif", "5", ["giftopnm"], ["ppmtogif", "-interlace"], True),
    ("jb2", "4", ["jbig2dec", "-o", "/dev/stdout"], None, True),
    ("eps", "456", GHOSTSCRIPT, None, True),
    ("jpg", "56", ["djpeg", "-dct", "int"], ["cjpeg", "-progressive"], False),
    ("jp2", "56", ["opj_decompress", "-i"], None, False),
]


def colors(anymap):
    """The pixels of a binary anymap as red, green and blue."""
    lines, data = [], anymap
    while len(lines) < (2 if anymap[:2] == b"P4" else 3):
        line, data = data.split(b"\n", 1)
        if not line.startswith(b"#"):
            lines.append(line)
    width, height = map(int, lines[1].split())
    if lines[0] == b"P6":
        return data
    if lines[0] == b"P4":
        size = (width + 7) // 8
        data = bytes(0 if data[y * size + x // 8] << x % 8 & 128 else 255 for y in range(height) for x in range(width))
    return bytes(sample for sample in data for _ in range(3))


def alike(a, b):
    """Decoders of lossy data may round in different ways."""
    return len(a) == len(b) and max(abs(x - y) for x, y in zip(a, b)) <= 1


def convert(source, target):
    run(TOOL, "convert", source, target)
    return target


def decode(decoder, path):
    if decoder[0] != "opj_decompress":
        return colors(run(*decoder, path))
    target = path.with_suffix(".theirs.ppm")
    run(*decoder, path, "-o", target)
    return colors(target.read_bytes())


def judge(folder):
    for ending, kinds, decoder, encoder, is_lossless in JUDGES:
        for kind in kinds:
            source, ours, back = folder / "in.pnm", folder / ("ours." + ending), folder / "back.pnm"
            row = {"4": (WIDTH + 7) // 8, "5": WIDTH, "6": WIDTH * 3}[kind]
            depth = "" if kind == "4" else "255\n"
            source.write_bytes(("P%s\n%d %d\n%s" % (kind, WIDTH, HEIGHT, depth)).encode() + picture(row))
            what = "P%s as %s" % (kind, ending)
            convert(source, ours)
            expected = colors(source.read_bytes())
            theirs = decode(decoder, ours)
            expect(not is_lossless or theirs == expected, "written: " + what)
            if ending != "eps":
                expect(alike(colors(convert(ours, back).read_bytes()), theirs), "read back: " + what)
            if encoder:
                coded = folder / ("theirs." + ending)
                coded.write_bytes(run(*encoder, source))
                expect(colors(convert(coded, back).read_bytes()) == decode(decoder, coded), "read: " + what)
            if ending == "png":
                run("pngcheck", "-q", ours)


with tempfile.TemporaryDirectory() as name:
    judge(pathlib.Path(name))
