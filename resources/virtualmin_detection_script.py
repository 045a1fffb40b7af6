#!/usr/sbin/quorpsh
"""Prints the application identifier of Virtualmin if installed, here or in a container."""

import argparse
import re
import subprocess
import sys

parser = argparse.ArgumentParser()
parser.add_argument("--container_id", dest="cont_id", help="ID of a VZ container to check")
cont_id = parser.parse_args().cont_id

# The identifier becomes part of a path, so nothing else than one may pass.
if cont_id is not None and not re.fullmatch("[0-9A-Za-z][0-9A-Za-z_-]*", cont_id):
    sys.exit()

# A customer may have mounted a file system there that never answers. It keeps whoever asks, even
# once he is killed: so another process does, which nobody has to wait for. A link counts as well,
# for where it leads is known only inside the container.
root = "" if cont_id is None else "/vz/root/{}".format(cont_id)
command = ("stat", root + "/usr/sbin/virtualmin")
nowhere = subprocess.DEVNULL
search = subprocess.Popen(command, stdout=nowhere, stderr=nowhere, env={})
try:
    if search.wait(60) == 0:
        print("09D3EDE7-9B90-4AD9-8FBF-09DF159D26EF")
except subprocess.TimeoutExpired:
    search.kill()
