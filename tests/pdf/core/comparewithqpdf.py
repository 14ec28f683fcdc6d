#!/usr/bin/env python3
"""Compares every object and every stream of PDF files, as pdftool reads them, with what qpdf says.

    comparewithqpdf.py PDFTOOL FILE...

Prints one line for each difference, and fails when there is one. Files that qpdf refuses are left out.
"""
import base64
import hashlib
import json
import subprocess
import sys

MOST = 5  # differences shown for a file

# ISO 32000-1, annex D.2, where PDFDocEncoding isn't Latin-1.
PDF_DOC = dict(zip(
    '\u02d8\u02c7\u02c6\u02d9\u02dd\u02db\u02da\u02dc'
    '\u2022\u2020\u2021\u2026\u2014\u2013\u0192\u2044\u2039\u203a\u2212\u2030\u201e\u201c\u201d\u2018'
    '\u2019\u201a\u2122\ufb01\ufb02\u0141\u0152\u0160\u0178\u017d\u0131\u0142\u0153\u0161\u017e\u20ac',
    [*range(0x18, 0x20), *range(0x80, 0x9f), 0xa0]))


def spellings(text):
    """All bytes that may stand for a text string."""
    yield b'\xfe\xff' + text.encode('utf-16-be', 'surrogatepass')
    yield b'\xff\xfe' + text.encode('utf-16-le', 'surrogatepass')
    yield b'\xef\xbb\xbf' + text.encode('utf-8', 'surrogatepass')
    codes = [PDF_DOC.get(character, ord(character)) for character in text]
    if all(code < 256 for code in codes):
        yield bytes(codes)


def read_name(text):
    """Names that aren't UTF-8 come with their escapes."""
    if not text.startswith('n:'):
        return text[1:].encode('utf-8', 'surrogateescape')
    parts = text[3:].encode().split(b'#')
    return parts[0] + b''.join(bytes([int(part[:2], 16)]) + part[2:] for part in parts[1:])


def is_same_string(ours, theirs):
    data = bytes.fromhex(ours[2:]) if ours.startswith('b:') else None
    if theirs.startswith('u:'):
        return data in spellings(theirs[2:])
    if theirs.startswith('b:'):
        return data == bytes.fromhex(theirs[2:])
    if theirs.startswith(('/', 'n:/')):
        return ours.startswith('/') and bytes.fromhex(ours[1:]) == read_name(theirs)
    return ours == theirs


class Comparison:
    def __init__(self, theirs):
        self.theirs = theirs
        self.differences = []

    def resolve(self, value):
        """A reference to nothing is null."""
        if isinstance(value, str) and value.endswith(' R') and value[:1].isdigit():
            target = self.theirs.get('obj:' + value, {'value': None})
            if target.get('value', 0) is None:
                return None
        return value

    def compare(self, where, ours, theirs):
        theirs = self.resolve(theirs)
        if isinstance(theirs, dict) and isinstance(ours, dict):
            ours = {bytes.fromhex(key[1:]): self.resolve(value) for key, value in ours.items()}
            theirs = {read_name(key): self.resolve(value) for key, value in theirs.items()}
            for key in ours.keys() | theirs.keys():
                self.compare(where + '/' + key.decode('latin-1'), ours.get(key), theirs.get(key))
        elif isinstance(theirs, list) and isinstance(ours, list) and len(ours) == len(theirs):
            for index, pair in enumerate(zip(ours, theirs)):
                self.compare(f'{where}[{index}]', *pair)
        elif isinstance(theirs, str) and isinstance(ours, str):
            if not is_same_string(ours, theirs):
                self.add(where, ours, theirs)
        elif isinstance(theirs, (int, float)) and isinstance(ours, (int, float)) and type(theirs) != bool:
            if abs(ours - theirs) > 1e-9 * max(1, abs(theirs)):
                self.add(where, ours, theirs)
        elif self.resolve(ours) != theirs:
            self.add(where, ours, theirs)

    def compare_stream(self, where, ours, theirs):
        dictionary = theirs['dict']
        # Data that it can't decode, qpdf gives as they are stored.
        kind = 'stored' if '/Filter' in dictionary else 'decoded'
        digest = hashlib.md5(base64.b64decode(theirs['data'])).hexdigest()
        if ours[kind] != digest:
            self.add(where + ' ' + kind, ours[kind], digest)
        own = dict(ours['dict'])
        for key in ('Length', 'Filter', 'DecodeParms'):
            if '/' + key not in dictionary:
                own.pop('/' + key.encode().hex(), None)
        self.compare(where, own, dictionary)

    def add(self, where, ours, theirs):
        self.differences.append(f'{where}: {str(ours)[:60]} instead of {str(theirs)[:60]}')


def run(*command):
    return subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, check=False)


def compare_file(tool, path, password):
    judge = run('qpdf', '--json=2', '--json-key=qpdf', '--json-stream-data=inline', '--decode-level=generalized',
                '--password=' + password, '--', path)
    if judge.returncode not in (0, 3):
        return []
    dump = run(tool, 'dump', path, password)
    if dump.returncode != 0:
        return [f'exit code {dump.returncode}']
    theirs = json.loads(judge.stdout.decode('utf-8', 'surrogateescape'))['qpdf'][1]
    ours = json.loads(dump.stdout)
    comparison = Comparison(theirs)
    for name in ours.keys() | theirs.keys():
        own, other = ours.get(name, {'value': None}), theirs.get(name, {'value': None})
        # Cross-reference streams may leave themselves out of their own table.
        if name == 'trailer' or other.get('stream', {}).get('dict', {}).get('/Type') == '/XRef':
            continue
        if 'stream' in own and 'stream' in other:
            comparison.compare_stream(name, own['stream'], other['stream'])
        elif 'stream' in own or 'stream' in other:
            comparison.add(name, list(own), list(other))
        else:
            comparison.compare(name, own['value'], other['value'])
    return sorted(comparison.differences)


def main():
    tool, *paths = sys.argv[1:]
    failed = False
    for entry in paths:
        path, _, password = entry.partition('|')
        differences = compare_file(tool, path, password)
        failed = failed or bool(differences)
        for difference in differences[:MOST]:
            print(f'{path}: {difference}')
        if len(differences) > MOST:
            print(f'{path}: {len(differences) - MOST} more')
    return failed


if __name__ == '__main__':
    sys.exit(main())
