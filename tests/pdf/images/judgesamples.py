"""Lets pdfimages judge the samples of images: every depth, Decode arrays, palettes.

    judgesamples.py SAMPLESTOOL
"""
import pathlib
import random
import subprocess
import sys
import tempfile

WIDTH, HEIGHT = 37, 11
GRAY, RGB = "/DeviceGray", "/DeviceRGB"
PALETTE = "[/Indexed /DeviceRGB 9 <%s>]" % bytes(range(5, 125, 4)).hex()
CASES = [  # colour space, components, depth, Decode
    *((GRAY, 1, depth, None) for depth in (1, 2, 4, 8, 16)),
    *((GRAY, 1, depth, [1, 0]) for depth in (1, 2, 4, 8, 16)),
    (GRAY, 1, 4, [0.2, 0.6]),
    (GRAY, 1, 8, [0.9, 0.3]),
    *((RGB, 3, depth, None) for depth in (1, 2, 4, 8)),
    (RGB, 3, 8, [1, 0, 1, 0, 1, 0]),
    (RGB, 3, 4, [1, 0, 0, 1, 0, 0.5]),
    *((PALETTE, 1, depth, None) for depth in (2, 4, 8)),
    (PALETTE, 1, 4, [9, 0]),
]


def write_pdf(path):
    chance = random.Random(1)
    names = range(len(CASES))
    content = b"\n".join(b"/I%d Do" % i for i in names)
    resources = " ".join("/I%d %d 0 R" % (i, i + 5) for i in names)
    objects = [b"<</Type/Catalog/Pages 2 0 R>>", b"<</Type/Pages/Count 1/Kids[3 0 R]>>",
               b"<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</XObject<<%s>>>>>>"
               % resources.encode(),
               b"<</Length %d>>stream\n%s\nendstream" % (len(content), content)]
    for space, components, depth, decode in CASES:
        samples = chance.randbytes((WIDTH * components * depth + 7) // 8 * HEIGHT)
        entries = "/ColorSpace %s/BitsPerComponent %d" % (space, depth)
        if decode:
            entries += "/Decode %s" % str(decode).replace(",", "")
        objects.append(b"<</Subtype/Image/Width %d/Height %d%s/Length %d>>stream\n%s\nendstream"
                       % (WIDTH, HEIGHT, entries.encode(), len(samples), samples))
    data = b"%PDF-1.5\n"
    offsets = []
    for number, value in enumerate(objects, 1):
        offsets.append(len(data))
        data += b"%d 0 obj\n%s\nendobj\n" % (number, value)
    table = b"".join(b"%010d 00000 n \n" % offset for offset in offsets)
    size = len(objects) + 1
    path.write_bytes(data + b"xref\n0 %d\n0000000000 65535 f \n%strailer<</Size %d/Root 1 0 R>>\nstartxref\n%d\n"
                     % (size, table, size, len(data)) + b"%%EOF\n")


def read_pixels(path):
    """Red, green and blue, from any of the netpbm formats that either program writes."""
    data = path.read_bytes()
    if data.startswith(b"P4"):
        row = (WIDTH + 7) // 8
        bits = data[-row * HEIGHT:]
        return [0 if bits[y * row + x // 8] << x % 8 & 128 else 255
                for y in range(HEIGHT) for x in range(WIDTH) for _ in range(3)]
    if data.startswith(b"P5"):
        return [sample for sample in data[-WIDTH * HEIGHT:] for _ in range(3)]
    return list(data[-3 * WIDTH * HEIGHT:])


def main():
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        pdf = folder / "images.pdf"
        write_pdf(pdf)
        subprocess.run(["pdfimages", pdf, folder / "theirs"], check=True)
        theirs = sorted(folder.glob("theirs-*"))
        for target in ("gray", "rgb"):
            subprocess.run([sys.argv[1], pdf, folder, target], check=True, stdout=subprocess.DEVNULL)
            for i, case in enumerate(CASES):
                if (case[0] == GRAY) != (target == "gray"):
                    continue
                ours = read_pixels(folder / ("%d.pnm" % (i + 5)))
                far = max(abs(a - b) for a, b in zip(ours, read_pixels(theirs[i]), strict=True))
                if far > 1:
                    sys.exit("%s differs by %d" % (case, far))


main()
