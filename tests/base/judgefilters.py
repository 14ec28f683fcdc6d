"""Lets other programs judge the byte filters: they read what we write, and we read what they write.

    judgefilters.py FILTERTOOL
"""
import base64
import pathlib
import re
import struct
import sys
import tempfile
import zlib

from judging import HEIGHT, WIDTH, expect, picture, read_strips, run, write_tiff

TOOL = sys.argv[1]


def judge_python():
    data = picture(WIDTH) + bytes(50) + b"a" * 333
    expect(zlib.decompress(run(TOOL, "encode", "flate", data=data)) == data, "our Flate read by zlib")
    for level in 0, 1, 9:
        expect(run(TOOL, "decode", "flate", data=zlib.compress(data, level)) == data, "Flate written by zlib")
    for length in 0, 1, 4, 5, 6, 7, len(data):
        part = data[-length:] if length else b""
        expect(base64.a85decode(run(TOOL, "encode", "ascii85", data=part)[:-2]) == part, "our ASCII85")
        expect(run(TOOL, "decode", "ascii85", data=base64.a85encode(part, wrapcol=70) + b"~>") == part, "ASCII85")
    expect(bytes.fromhex(run(TOOL, "encode", "asciihex", data=data)[:-1].decode()) == data, "our ASCIIHex")


def judge_libtiff(folder):
    for colors, bits in (1, 1), (1, 4), (1, 8), (3, 8), (3, 16):
        row = (WIDTH * colors * bits + 7) // 8
        pixels = picture(row)
        plain, coded, back = folder / "plain.tif", folder / "coded.tif", folder / "back.tif"
        write_tiff(plain, pixels, colors, bits, 1)
        options = [("lzw", "lzw", []), ("zip", "flate", [])]
        if bits >= 8:
            options += [("lzw:2", "lzw", [2, colors, WIDTH, bits]), ("zip:2", "flate", [2, colors, WIDTH, bits])]
        for compression, name, predictor in options:
            run("tiffcp", "-B", "-c", compression, plain, coded)
            strips = b"".join(run(TOOL, "decode", name, *predictor, data=s) for s in read_strips(coded))
            expect(strips == pixels, "%s from libtiff, %d x %d bits" % (compression, colors, bits))
        write_tiff(coded, run(TOOL, "encode", "lzw", data=pixels), colors, bits, 5)
        run("tiffcp", "-B", "-c", "none", "-r", HEIGHT, coded, back)
        expect(b"".join(read_strips(back)) == pixels, "our LZW read by libtiff")


def judge_libpng(folder):
    """The OpenJPEG tools write PNG files through libpng, which picks a predictor for each row."""
    pixels = picture(WIDTH * 3)
    names = [folder / ("picture." + ending) for ending in ("ppm", "jp2", "png")]
    names[0].write_bytes(b"P6\n%d %d\n255\n" % (WIDTH, HEIGHT) + pixels)
    run("opj_compress", "-i", names[0], "-o", names[1])
    run("opj_decompress", "-i", names[1], "-o", names[2])
    png, data, at = names[2].read_bytes(), b"", 8
    while at < len(png):
        size, kind = struct.unpack_from(">I4s", png, at)
        data += png[at + 8:at + 8 + size] if kind == b"IDAT" else b""
        at += size + 12
    expect(len(set(zlib.decompress(data)[::WIDTH * 3 + 1])) > 1, "predictors of the rows")
    expect(run(TOOL, "decode", "flate", 15, 3, WIDTH, 8, data=data) == pixels, "PNG rows from libpng")


def judge_qpdf(folder):
    """A PDF whose stream holds our data, and the predicted cross-reference stream that qpdf writes."""
    data = picture(WIDTH)
    names = {"flate": "FlateDecode", "ascii85": "ASCII85Decode", "asciihex": "ASCIIHexDecode",
             "runlength": "RunLengthDecode", "lzw": "LZWDecode"}
    pdf = folder / "ours.pdf"
    for name, filter_name in names.items():
        coded = run(TOOL, "encode", name, data=data)
        body, places = b"%PDF-1.5\n", []
        for content in (b"<</Type/Catalog/Pages 2 0 R>>", b"<</Type/Pages/Kids[]/Count 0/Data 3 0 R>>",
                        b"<</Filter/%s/Length %d>>stream\n%s\nendstream" % (filter_name.encode(), len(coded), coded)):
            places.append(len(body))
            body += b"%d 0 obj\n%s\nendobj\n" % (len(places), content)
        table = b"".join(b"%010d 00000 n \n" % place for place in places)
        pdf.write_bytes(body + b"xref\n0 4\n0000000000 65535 f \n" + table +
                        b"trailer\n<</Size 4/Root 1 0 R>>\nstartxref\n%d\n%%%%EOF\n" % len(body))
        expect(run("qpdf", "--show-object=3", "--filtered-stream-data", pdf) == data, "our %s read by qpdf" % name)

    streams = folder / "streams.pdf"
    run("qpdf", "--object-streams=generate", pdf, streams)
    text = streams.read_bytes()
    number = int(re.search(rb"(\d+) 0 obj\s*<<[^\n]*/Type /XRef", text)[1])
    columns = int(re.search(rb"/Columns (\d+) /Predictor 12", text)[1])
    show = ["qpdf", "--show-object=%d" % number]
    raw = run(*show, "--raw-stream-data", streams)
    expect(run(TOOL, "decode", "flate", 12, 1, columns, 8, data=raw) ==
           run(*show, "--filtered-stream-data", streams), "a predicted stream from qpdf")


with tempfile.TemporaryDirectory() as name:
    judge_python()
    judge_libtiff(pathlib.Path(name))
    judge_libpng(pathlib.Path(name))
    judge_qpdf(pathlib.Path(name))
