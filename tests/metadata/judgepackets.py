#!/usr/bin/python3
"""Reads XMP packets and what our writer makes of them as RDF graphs, which must be the same.

    judgepackets.py XMPTOOL PACKET...

Runs under the Python of Debian, which has the package python3-rdflib.
"""
import logging
import pathlib
import subprocess
import sys
import tempfile
import xml.etree.ElementTree as ET

from rdflib import Graph
from rdflib.compare import graph_diff, to_isomorphic

RDF = "{http://www.w3.org/1999/02/22-rdf-syntax-ns#}RDF"


def read_graph(path):
    root = ET.fromstring(path.read_bytes().strip(b"\0\r\n\t "))
    rdf = root if root.tag == RDF else root.find(".//" + RDF)
    return to_isomorphic(Graph().parse(data=ET.tostring(rdf), format="xml", publicID="http://packet/"))


def main(tool, *packets):
    logging.disable()
    differing = 0
    with tempfile.TemporaryDirectory() as folder:
        copy = pathlib.Path(folder) / "copy.xmp"
        for packet in packets:
            subprocess.run([tool, "copy", packet, copy], check=True, stderr=subprocess.DEVNULL)
            before, after = read_graph(pathlib.Path(packet)), read_graph(copy)
            if before == after:
                continue
            differing += 1
            _, lost, gained = graph_diff(before, after)
            print(packet, "lost:", *lost, "gained:", *gained, sep="\n  ")
    return differing > 0


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]))
