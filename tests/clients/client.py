"""A board whose agent program is a real one."""

import os
import re
import shutil
import tempfile
from pathlib import Path

from board import PROGRAM, BoardTest
from model import Model

# Below /tmp an agent's sandbox forbids nothing.
tempfile.tempdir = "/var/tmp"


def installed(pattern):
    """The program in the package for this machine."""
    return next(Path(os.environ["CLIENTS"], "node_modules").glob(pattern))


class ClientTest(BoardTest):
    """`ANSWERS` speaks as the program's model."""

    def environment(self):
        self.model = Model(self.ANSWERS)
        self.addCleanup(self.model.server_close)
        self.addCleanup(self.model.shutdown)
        return {"NO_PROXY": "127.0.0.1", "no_proxy": "127.0.0.1"}

    def setUp(self):
        super().setUp()
        self.origin = self.folder / "origin.git"
        self.call("git", "init", "--quiet", "--bare", self.origin)
        self.call("git", "remote", "add", "origin", self.origin)
        self.call("git", "push", "--quiet", "--set-upstream", "origin", "HEAD")

    def share_with_code(self):
        """From now on the hub lies in a repository of code, in which somebody is at work. What `git status` says of
        that work."""
        place = self.hub.parent
        shutil.rmtree(place / "toolshed/.git")
        (self.hub / ".git").rename(place / ".git")
        self.call(PROGRAM, "agent", "install")
        self.commit()
        self.call("git", "push", "--quiet")
        (place / "password.txt").write_text("hunter2")
        (place / "notes/half.md").write_text("Half a thought")
        self.call("git", "add", "notes", cwd=place)
        return self.unfinished()

    def unfinished(self):
        return self.call("git", "status", "--short", "--", ":/", ":!.")

    def exchange(self):
        """The commands by which a review shares its work, as the agent reads them."""
        procedure = self.call(PROGRAM, "playbook", "review-card")
        step = re.search(r"\*\*Exchange work with the others(.*?)\n\d+\. ", procedure, re.DOTALL)[1]
        return re.findall(r"^ {7}(\S.*)", step, re.MULTILINE)

    def shared(self, path):
        """A file as the others have it."""
        return self.call("git", "show", f"HEAD:{path}", cwd=self.origin)

    def ended(self, path):
        return self.until(path, lambda work: work["status"] != "running")

    def chat(self, message):
        """What the chat shows of the person's words and of the answer."""
        turn = "chat/" + self.post("chat", message=message)["chat"]
        return [f"{event['kind']}: {event['text']}" for event in self.ended(turn)["events"]]
