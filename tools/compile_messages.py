"""Makes the message catalogue and the headers of its ids: compile_messages.py SOURCES OUTPUT

Each messages.txt below SOURCES holds one text a line, as `Name = text` or, for the text of an
error, as `Name 0xCODE = text`. "\\n" in a text is a line break, "#" opens a comment line.

The catalogue (little-endian): its size, the format 2648, a table of distances from each table
entry to its text, then the texts in UTF-16, each ended by a zero unit. A message id is the offset
of its table entry. Each folder has its own run of 64 entries or a multiple, so that a new text
leaves the ids of other folders, and so their headers, as they are.
"""

import re
import struct
import sys
from pathlib import Path

FORMAT = 2648
LINE = re.compile(r"(?P<name>[A-Z]\w*)(?: (?P<code>0x[0-9A-Fa-f]+))? = (?P<text>.+)")
HEADER = """// Made from {source}.
#pragma once

#include "core/common/message_id.h"

namespace Messages {{
{constants}
}}  // namespace Messages
"""


def parse(file, known):
    """The lines of one file as (name, code, text); `known` maps the names seen so far to files."""
    messages = []
    for number, line in enumerate(file.read_text("utf-8").splitlines(), 1):
        if not line.strip() or line.startswith("#"):
            continue
        match = LINE.fullmatch(line)
        if not match:
            sys.exit(f"{file}:{number}: expected `Name = text` or `Name 0xCODE = text`")
        name = match["name"]
        if name in known:
            sys.exit(f"{file}:{number}: {name} stands in {known[name]} already")
        known[name] = file
        messages.append((name, match["code"], match["text"].replace("\\n", "\n")))
    return messages


def write_if_changed(file, content):
    """Leaves an unchanged file alone, so that nothing that includes it is built again."""
    if not file.exists() or file.read_bytes() != content:
        file.parent.mkdir(parents=True, exist_ok=True)
        file.write_bytes(content)


def main():
    sources, output = map(Path, sys.argv[1:])
    texts, known = [], {}
    for file in sorted(sources.rglob("messages.txt")):
        constants = []
        for name, code, text in parse(file, known):
            message = f"Common::MessageId{{{8 + 4 * len(texts)}}}"
            kind = "Common::ErrorText" if code else "Common::MessageId"
            value = f"{{{code}, {message}}}" if code else f" = {message}"
            constants.append(f"inline constexpr {kind} {name}{value};")
            texts.append(text)
        texts += [""] * (-len(texts) % 64)
        header = HEADER.format(source=file.relative_to(sources), constants="\n".join(constants))
        write_if_changed(output / file.relative_to(sources).with_suffix(".h"), header.encode())

    table, strings = b"", b""
    for index, text in enumerate(texts):
        table += struct.pack("<I", 4 * (len(texts) - index) + len(strings))
        strings += (text + "\0").encode("utf-16-le")
    size = 8 + len(table) + len(strings)
    write_if_changed(output / "hostdeck_agent.msg", struct.pack("<II", size, FORMAT) + table + strings)


main()
