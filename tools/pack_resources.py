"""Packs files into a zip archive whose end is the end of the file: pack_resources.py ARCHIVE FILE..."""

import sys
import zipfile
from pathlib import Path

archive, *files = sys.argv[1:]
with zipfile.ZipFile(archive, "w", zipfile.ZIP_DEFLATED) as out:
    for file in sorted(map(Path, files), key=lambda path: path.name):
        # A fixed date: the same files give the same archive.
        out.writestr(zipfile.ZipInfo(file.name), file.read_bytes(), zipfile.ZIP_DEFLATED)
