#!/usr/bin/python3
"""Keeps the books of mounted backups. Each volume is a copy of its folder, in the agent's data:
mounts/CONTAINER/POINT/VOLUME, which is the device's name too. Container 0 is the machine. One with
a file "busy" is in use and can't be unmounted; the others are.

  --mount FOLDER   called by zelvamnt: mounts a volume
  --status         lists the mounted volumes
  --purge          unmounts: all, those mounted more than --timeout seconds ago, or one --device
  --cleanup        removes what mounts that were broken off have left
"""
import argparse
import os
import shutil
import sys
import time
from pathlib import Path

MOUNTS = Path(os.environ["AGENT_DATA"], "mounts")
PART = ".part"  # of a name: being copied

parser = argparse.ArgumentParser()
action = parser.add_mutually_exclusive_group(required=True)
action.add_argument("--mount", type=Path)
for name in ("--status", "--purge", "--cleanup"):
    action.add_argument(name, action="store_true")
parser.add_argument("--cont_id")
parser.add_argument("--pit", type=int)
parser.add_argument("--timeout", type=int, default=0)
parser.add_argument("--device")
arguments = parser.parse_args()


def show(volume):
    print(f"DEVICE:{volume.relative_to(MOUNTS)}\nMNTDIR:{volume}")


if arguments.mount:
    volume = MOUNTS / arguments.cont_id / str(arguments.pit) / arguments.mount.name
    part = volume.with_name(volume.name + PART)
    shutil.copytree(arguments.mount, part, symlinks=True)
    os.utime(part)
    part.rename(volume)
    show(volume)
else:
    failure = None
    point = "*" if arguments.pit is None else arguments.pit
    pattern = arguments.device or f"{arguments.cont_id}/{point}/*"
    for volume in sorted(MOUNTS.glob(pattern)):
        if (volume.suffix == PART) != arguments.cleanup:
            continue
        if arguments.status:
            show(volume)
        elif (volume / "busy").exists():
            failure = f"{volume} is in use."
        elif time.time() - volume.stat().st_mtime >= arguments.timeout:
            shutil.rmtree(volume)
    sys.exit(failure)
