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

# The identifier becomes part of a shell command, so nothing else than one may pass.
if cont_id is not None and not re.fullmatch("[0-9A-Za-z][0-9A-Za-z_-]*", cont_id):
    sys.exit()

program = "/usr/local/directadmin/directadmin"
if cont_id is None:
    found = os.path.isfile(program)
else:
    command = "vzctl exec {} {} v".format(cont_id, program)
    found = subprocess.run(command, shell=True, capture_output=True).returncode == 0
if found:
    print("E260E53C-86C7-4606-8A6D-C0224A7CD842")
