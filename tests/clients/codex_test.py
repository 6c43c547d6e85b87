import subprocess
import unittest

from client import ClientTest, installed
from model import CodexAnswers

CARD = "cards/members/members-help-themselves/see-what-i-have-borrowed/ts-14.md"
HAS_SANDBOX = subprocess.run(["unshare", "--user", "true"], capture_output=True).returncode == 0


class Codex(ClientTest):
    """It is the only agent program of the machine."""

    ANSWERS = CodexAnswers

    def environment(self):
        settings = self.folder / ".codex/config.toml"
        settings.parent.mkdir()
        variables = super().environment()
        settings.write_text(CodexAnswers.SETTINGS.format(url=self.model.url, origin=self.folder / "origin.git"))
        # Its sandbox puts an empty .git there, and notes which of those it has to take away again.
        temporary = self.folder / "tmp"
        temporary.mkdir()
        return {**variables, "TMPDIR": str(temporary),
                "TARNVEL_CODEXCLI": str(installed("@openai/codex-*/vendor/*/bin/codex"))}

    @unittest.skipUnless(HAS_SANDBOX, "its sandbox cannot be made here")
    def test_a_request_changes_a_card_and_shares_it(self):
        start = "dovrask --project toolshed card start TS-14"
        self.model.steps = [
            ("mcp__dovrask__card_context", {"key": "TS-14"}),
            ("exec_command", {"cmd": f"sed -i 's/is refused/& in words/' hub/{CARD} && {start}"}),
            "I have begun.",
        ]
        job = self.done("jobs/" + self.post("jobs", message="Let members extend a loan")["job"])
        self.assertEqual(job["summary"], "I have begun.")
        self.assertIn("▸ mcp__dovrask__card_context", job["lines"])
        self.assertTrue(any(line.startswith("▸ Bash sed -i 's/is") for line in job["lines"]), job["lines"])
        self.assertIn("the second extension is refused in words", self.shared(CARD))
        self.assertIn("status: In Progress", self.shared(CARD))

    @unittest.skipUnless(HAS_SANDBOX, "its sandbox cannot be made here")
    def test_a_review_shares_its_work_and_no_code(self):
        unfinished = self.share_with_code()
        (self.hub / "docs/note.md").write_text("Reviewed")
        self.model.steps = [("exec_command", {"cmd": command}) for command in self.exchange()] + ["Reviewed."]
        job = self.done("jobs/" + self.post("jobs", message="/review-card-toolshed TS-5")["job"])
        self.assertEqual(job["summary"], "Reviewed.")
        self.assertEqual(self.unfinished(), unfinished)
        self.assertEqual(self.shared("hub/docs/note.md"), "Reviewed")

    @unittest.skipUnless(HAS_SANDBOX, "its sandbox cannot be made here")
    def test_the_chat_makes_a_card_and_writes_nothing_else(self):
        new = "dovrask --project toolshed card new --parent TS-11 --hours 1 --task 'Show the fee'"
        self.model.steps = [("exec_command", {"cmd": f"{new}; touch hub/docs/note.md"}), "Made it."]
        self.assertEqual(self.chat("Make a card for the fee")[-1], "text: Made it.")
        self.assertTrue(any("Show the fee" in path.read_text() for path in self.hub.glob("cards/**/*.md")))
        self.assertFalse((self.hub / "docs/note.md").exists())

    def test_it_says_how_to_sign_in(self):
        self.model.steps = [401] * 9
        said = "Codex is not signed in: run `codex login` in a terminal"
        self.assertEqual(self.chat("Hello")[2:], [f"error: {said}"])
