#!/usr/sbin/quorpsh
"""Prints the application identifier of DirectAdmin if installed, here or in a container."""

import argparse
import os
import re
import subprocess
import sys

parser = argparse.ArgumentParser()
parser.add_argument("--container_id", dest="cont_id", help="ID of a VZ container to check")
cont_id = parser.parse_args().cont_id

# The identifier becomes an argument of a command, so nothing else than one may pass.
if cont_id is not None and not re.fullmatch("[0-9A-Za-z][0-9A-Za-z_-]*", cont_id):
    sys.exit()

# That of the shell. Without one, programs are not looked for in /usr/sbin.
os.environ.setdefault("PATH", "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin")


# What answers in a container is the customer's: it may hang, or print without end.
def succeeds(*command):
    try:
        nowhere = subprocess.DEVNULL
        return subprocess.run(command, stdout=nowhere, stderr=nowhere, timeout=60).returncode == 0
    except (OSError, subprocess.TimeoutExpired):
        return False


program = "/usr/local/directadmin/directadmin"
if cont_id is None:
    found = os.path.isfile(program)
else:
    found = succeeds("vzctl", "exec", cont_id, program, "v")
if found:
    print("E260E53C-86C7-4606-8A6D-C0224A7CD842")
