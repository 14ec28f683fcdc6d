#!/usr/bin/env python3
"""Split scans whose text is known into layers, and let other programs look at the result.

    judgelayers.py PATH/TO/optimize [FOLDER]

Makes pages with light and dark text, a smooth picture, shading, tint, noise and skew. Tesseract must still read the
words that it reads in the scan, qpdf must find no fault, poppler, MuPDF and Ghostscript must draw the same, and the
file must be smaller than Ghostscript's /ebook. The files stay in the folder, if one is given.
"""
import os
import random
import re
import subprocess
import sys
import tempfile
from pathlib import Path

import numpy as np
from PIL import Image, ImageDraw, ImageFilter, ImageFont

WIDTH, HEIGHT = 1750, 1240
FONTS = '/usr/share/fonts/truetype/dejavu/'
STYLES = [(40, (25, 25, 30)), (34, (20, 20, 90)), (44, (150, 150, 150)), (38, (140, 20, 20)), (34, (60, 60, 60))]
WORDS = '''harbour window letter garden simple winter number paper silver market morning bridge answer colour travel
river summer station village account library engine machine picture orange history weather minute kitchen doctor
evening shoulder language mountain question business evidence children distance surface measure balance'''.split()


def make_picture(width, height):
    y, x = np.mgrid[0:height, 0:width] / 60
    channels = [120 + 70 * np.sin(x * a + np.cos(y * b)) for a, b in ((1, 1.3), (.8, 1), (1.2, .7))]
    return Image.fromarray(np.stack(channels, -1).astype(np.uint8))


def make_scan(path, is_gray, seed):
    choose = random.Random(seed)
    page = Image.new('RGB', (WIDTH, HEIGHT), 'white')
    draw = ImageDraw.Draw(page)
    words, top, line = [], 90, 0
    while top < HEIGHT - 130:
        size, color = STYLES[line // 2 % len(STYLES)]
        font = ImageFont.truetype(FONTS + ('DejaVuSerif.ttf' if line % 2 else 'DejaVuSans.ttf'), size)
        left = 100
        while left < (1000 if top > 600 else 1500):
            words.append(choose.choice(WORDS))
            draw.text((left, top), words[-1], font=font, fill=color)
            left += draw.textlength(words[-1] + ' ', font=font)
        top += int(size * 1.6)
        line += 1
    page.paste(make_picture(400, 380), (1250, 720))
    page = page.rotate(.4, Image.BICUBIC, fillcolor='white').filter(ImageFilter.GaussianBlur(.8))
    y, x = np.mgrid[0:HEIGHT, 0:WIDTH]
    shade = 1 - .12 * (x / WIDTH) ** 2 - .05 * y / HEIGHT
    samples = np.asarray(page) * shade[..., None] * (.95, .94, .87)
    samples += np.random.default_rng(seed).normal(0, 3, samples.shape)
    scan = Image.fromarray(samples.clip(0, 255).astype(np.uint8))
    (scan.convert('L') if is_gray else scan).save(path, resolution=300, quality=92)
    return words


os.environ['OMP_THREAD_LIMIT'] = '1'  # many threads for one small page only wait for each other


def run(*command):
    return subprocess.run([str(part) for part in command], check=True, capture_output=True, text=True).stdout


def read_words(picture):
    return set(re.findall(r'\w+', run('tesseract', picture, '-')))


def judge(optimize, folder, name, is_gray, options=()):
    scan, layers, ebook = (folder / f'{name}{end}.pdf' for end in ('', '-layers', '-ebook'))
    words = set(make_scan(scan, is_gray, len(name)))
    run(optimize, 'Profile=4', *options, scan, layers)
    run('qpdf', '--check', layers)
    run('gs', '-q', '-sDEVICE=pdfwrite', '-dPDFSETTINGS=/ebook', '-o', ebook, scan)
    for pdf in (scan, layers):
        run('pdftoppm', '-r', 300, '-singlefile', pdf, pdf.with_suffix(''))
    run('mutool', 'draw', '-q', '-r', 300, '-c', 'rgb', '-o', folder / 'mupdf.ppm', layers)
    run('gs', '-q', '-sDEVICE=ppmraw', '-r300', '-o', folder / 'gs.ppm', layers)

    faults = []
    kinds = [line.split()[2] for line in run('pdfimages', '-list', layers).splitlines()[2:]]
    if sorted(kinds) != ['image'] * 3 + ['mask']:
        faults.append(f'has {kinds} instead of mask, background, foreground and picture')
    if layers.stat().st_size >= ebook.stat().st_size:
        faults.append(f'takes {layers.stat().st_size} bytes, /ebook {ebook.stat().st_size}')
    lost = (read_words(scan.with_suffix('.ppm')) & words) - read_words(layers.with_suffix('.ppm'))
    if lost:
        faults.append(f'has lost {lost}')
    drawn = np.asarray(Image.open(layers.with_suffix('.ppm')).convert('RGB')).astype(int)
    for other, limit in ((scan.with_suffix('.ppm'), 8), (folder / 'mupdf.ppm', 6), (folder / 'gs.ppm', 6)):
        pixels = np.asarray(Image.open(other).convert('RGB')).astype(int)
        difference = np.abs(pixels - drawn).mean() if pixels.shape == drawn.shape else 255
        if difference > limit:
            faults.append(f'differs from {other.name} by {difference:.1f}')
    for fault in faults:
        print(f'{name}: {fault}')
    return not faults


def main():
    with tempfile.TemporaryDirectory() as temporary:
        folder = Path(sys.argv[2] if len(sys.argv) > 2 else temporary)
        optimize = sys.argv[1]
        results = [judge(optimize, folder, 'colour', False),
                   # Two-dimensional Group 3, which readers don't all take the same way, and no quality at all.
                   judge(optimize, folder, 'gray', True, ['MrcMaskCompression=5', 'MrcLayerQuality=0'])]
    sys.exit(not all(results))


main()
