#!/usr/sbin/quorpsh
"""Prints the application identifier of Plesk if installed, here or in a container."""

import argparse
import http.client
import os
import re
import ssl
import subprocess
import sys
import threading
import urllib.parse

parser = argparse.ArgumentParser()
parser.add_argument("--container_id", dest="cont_id", help="ID of a VZ container to check")
cont_id = parser.parse_args().cont_id

# The identifier becomes an argument of a command, so nothing else than one may pass.
if cont_id is not None and not re.fullmatch("[0-9A-Za-z][0-9A-Za-z_-]*", cont_id):
    sys.exit()

# The agent's own libraries are not for the panel's programs.
os.environ.pop("LD_PRELOAD", None)
if cont_id is None:
    os.environ.pop("LD_LIBRARY_PATH", None)

# That of the shell. Without one, programs are not looked for in /usr/sbin.
os.environ.setdefault("PATH", "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin")


# What answers in a container is the customer's: it may hang, or print without end.
def succeeds(*command):
    try:
        nowhere = subprocess.DEVNULL
        return subprocess.run(command, stdout=nowhere, stderr=nowhere, timeout=60).returncode == 0
    except (OSError, subprocess.TimeoutExpired):
        return False


def serves_check_page():
    limit = threading.Timer(60, os._exit, [0])  # of connection and answer together: not found
    limit.daemon = True
    limit.start()
    context = ssl.create_default_context()
    context.check_hostname = False
    context.verify_mode = ssl.CERT_NONE  # panels sign their own certificates
    connection = http.client.HTTPSConnection("localhost", 8443, context=context)
    form = {"challenge": "hostdeck agent: is this the Plesk control panel?"}
    headers = {"Content-Type": "application/x-www-form-urlencoded"}
    try:
        connection.request("POST", "/check-plesk.php", urllib.parse.urlencode(form), headers)
        return connection.getresponse().status == 200
    except (OSError, http.client.HTTPException):
        return False


if cont_id is None:
    found = succeeds("plesk", "version") and serves_check_page()
else:
    found = succeeds("vzctl", "exec", cont_id, "plesk", "version")
if found:
    print("7D420DD3-F162-4036-98EC-B56C283A57DB")
