"""The built program as a board on the example hub, and a person who talks to it over HTTP."""

import http.client
import json
import os
import re
import shutil
import signal
import subprocess
import tempfile
import time
import unittest
from collections import Counter
from pathlib import Path

SOURCES = Path(__file__).resolve().parents[2]
PROGRAM = Path(os.environ["TARNVEL_PROGRAM"]).resolve()
PATIENCE = 120  # seconds; only a failing test waits this long

NEW = "a new file"


def timeless(text):
    """Days and times become DAY and TIME."""
    text = re.sub(r"\d{4}-\d\d-\d\d(T\d\d:\d\d(:\d\d\+00:00)?|-\d{4}\b)", "TIME", text)
    return re.sub(r"\d{4}-\d\d-\d\d", "DAY", text)


def changed_lines(hunks):
    """The "-" and "+" lines of a diff, sorted, without those in which only a time has changed."""
    gone, come = (Counter(line[1:] for line in hunks.split("\n") if line[:1] == sign) for sign in "-+")
    return sorted(["-" + line for line in (gone - come).elements()] +
                  ["+" + line for line in (come - gone).elements()])


def swap(old, new):
    return ["-" + old, "+" + new]


class BoardTest(unittest.TestCase):
    """Each test has a machine of its own. Its only agent program is `AGENT`."""

    AGENT = "no-such-program"
    PLACE = "example"
    """The folder around the hub and its code."""
    maxDiff = None
    complaints = ""
    """What the server prints of its own troubles, as a pattern."""

    def setUp(self):
        self.folder = Path(tempfile.mkdtemp(prefix="tarnvel-board-")).resolve()
        self.addCleanup(shutil.rmtree, self.folder)
        (self.folder / ".gitconfig").write_text("[user]\nname = Ines\nemail = ines@toolshed.example\n")
        self.env = {
            "PATH": os.environ["PATH"],
            "HOME": str(self.folder),
            "GIT_CONFIG_NOSYSTEM": "1",
            "TARNVEL_ACTOR": "ines",
            "TARNVEL_CLAUDE": str(self.AGENT),
            "TARNVEL_CODEXCLI": "no-such-program",
            "FAKE_PLAN": str(self.folder / "plan"),
            "FAKE_LOG": str(self.folder / "log"),
            **self.environment(),
        }
        self.hub = self.folder / self.PLACE / "hub"
        self.call(SOURCES / "tools/example/make", PROGRAM, self.hub.parent, cwd=self.folder)
        # Pages are rebuilt behind the steps, through temporary files.
        (self.hub / ".git/info").mkdir(exist_ok=True)
        (self.hub / ".git/info/exclude").write_text("*.tarnvel-tmp*\n")
        self.seen = self.commit()

        self.server = subprocess.Popen(
            [PROGRAM, "board", "--port", "0", "--no-open"],
            cwd=self.hub, env=self.env, text=True, stdout=subprocess.PIPE, stderr=subprocess.PIPE)
        self.addCleanup(self.stop)
        self.port, self.guid = re.search(r":(\d+)/hub/(\S+)", self.server.stdout.readline()).groups()

    def environment(self):
        """Further variables of the server."""
        return {}

    def stop(self):
        self.server.send_signal(signal.SIGINT)
        complaints = self.server.communicate(timeout=PATIENCE)[1]
        self.assertEqual(self.server.returncode, 0, complaints)
        self.assertRegex(complaints, f"^{self.complaints}$")

    def call(self, *words, cwd=None):
        done = subprocess.run(words, cwd=cwd or self.hub, env=self.env, capture_output=True, text=True)
        self.assertEqual(done.returncode, 0, done.stdout + done.stderr)
        return done.stdout

    def commit(self):
        self.call("git", "add", "--all")
        self.call("git", "commit", "--allow-empty", "--message", "Step")
        return self.call("git", "rev-parse", "HEAD").strip()

    def request(self, method, path, body, status):
        """Any answer but a failure of the server will do when the status is None."""
        connection = http.client.HTTPConnection("127.0.0.1", int(self.port), timeout=PATIENCE)
        connection.request(method, f"/api/hub/{self.guid}/{path}", body, {"Content-Type": "application/json"})
        response = connection.getresponse()
        reply = json.load(response)
        connection.close()
        if status:
            self.assertEqual(response.status, status, f"{method} {path}: {reply}")
        else:
            self.assertLess(response.status, 500, f"{method} {path}: {reply}")
        return reply

    def get(self, path, status=200):
        return self.request("GET", path, None, status)

    def post(self, path, status=200, **fields):
        return self.request("POST", path, json.dumps({"actor": "ines", **fields}), status)

    def until(self, path, condition):
        """Polls until the reply meets the condition."""
        end = time.monotonic() + PATIENCE
        while not condition(reply := self.get(path)):
            self.assertLess(time.monotonic(), end, f"waited in vain for {path}: {reply}")
            time.sleep(0.02)
        return reply

    def done(self, path):
        """The poll of a job that has ended well."""
        job = self.until(path, lambda job: job["status"] != "running")
        self.assertEqual(job["status"], "done", job)
        return job

    def agent_does(self, *steps):
        (self.folder / "plan").write_text("".join(json.dumps(step) + "\n" for step in steps))

    def read(self, path):
        return timeless((self.hub / path).read_text(encoding="utf-8"))

    def expect_changes(self, expected):
        """What differs in the hub since the last call: by file `NEW`, or its "-" and "+" lines."""
        before, self.seen = self.seen, self.commit()
        found = {}
        diff = self.call("git", "diff", "--no-renames", "--unified=0", before, self.seen)
        for part in timeless(diff).split("diff --git a/")[1:]:
            head, _, hunks = part.partition("\n@@")
            name = head.split(" b/")[0]
            found[name] = NEW if "\nnew file" in head else changed_lines(hunks)
        self.assertEqual(found, {name: NEW if lines == NEW else sorted(lines) for name, lines in expected.items()})
