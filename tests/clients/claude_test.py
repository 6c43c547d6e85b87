import json

from board import PROGRAM
from client import ClientTest, installed
from model import ClaudeAnswers

CARD = "cards/members/members-help-themselves/see-what-i-have-borrowed/ts-14.md"
QUESTION = "How often may a loan be extended?"
ONCE = {"label": "Once", "description": "As the card says"}
OFTEN = {"label": "Often", "description": "Until somebody wants the tool"}
ASK = ("AskUserQuestion", {
    "questions": [{"question": QUESTION, "header": "Rule", "multiSelect": False, "options": [ONCE, OFTEN]}]})


class Claude(ClientTest):
    ANSWERS = ClaudeAnswers
    AGENT = installed("@anthropic-ai/claude-code-*/claude")
    KEY = "made-up"
    PLACE = "Kunden (2026), a*b [c]"

    def environment(self):
        return {**super().environment(), "ANTHROPIC_BASE_URL": self.model.url, "ANTHROPIC_API_KEY": self.KEY,
                "CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC": "1", "DISABLE_AUTOUPDATER": "1"}


def commands(*lines):
    return [("Bash", {"command": line}) for line in lines]


class Work(Claude):
    def started(self, request):
        return "jobs/" + self.post("jobs", message=request)["job"]

    def answered(self, job):
        """Its end, after its agent has asked `QUESTION`."""
        asking = self.until(job, lambda view: view["status"] != "running" or view.get("question"))
        self.assertEqual(asking["status"], "running", asking)
        self.post(f"{job}/answer", id=asking["question"]["id"], answers={QUESTION: "Once"})
        return self.done(job)

    def test_a_question_after_a_long_build_reaches_the_person(self):
        built = self.folder / "built"
        build = {"command": f"until [ -e {built} ]; do sleep 0.1; done", "description": "The build",
                 "run_in_background": True}
        self.model.steps = [("Bash", build), "It is being built.", ASK, "Built."]
        job = self.started("Build it")
        waiting = "⏳ waiting for what still runs: The build"
        self.until(job, lambda view: view["status"] != "running" or waiting in view["lines"])
        built.touch()
        self.assertEqual(self.answered(job)["summary"], "Built.")

    def test_a_request_is_planned_asked_about_changed_and_shared(self):
        card = str(self.hub / CARD)
        self.model.helps = [("Grep", {"pattern": "extend", "path": str(self.hub)}), "It is in TS-14 only."]
        self.model.steps = [
            ("EnterPlanMode", {}),
            ("Agent", {"description": "Look", "prompt": "Help: look for it", "subagent_type": "general-purpose",
                       "run_in_background": True}),
            "My helper is looking.",
            ASK,
            ("Read", {"file_path": card}),
            ("Edit", {"file_path": card, "old_string": "is refused", "new_string": "is refused in words"}),
            ("Bash", {"command": "dovrask --project toolshed card start TS-14"}),
            "I have begun.",
        ]
        self.assertEqual(self.answered(self.started("Let members extend a loan"))["summary"], "I have begun.")
        self.assertIn("the second extension is refused in words", self.shared(CARD))
        self.assertIn("status: In Progress", self.shared(CARD))

    def test_the_chat_makes_a_card_and_writes_nothing_else(self):
        new_card, outside = self.hub / "cards/members/note.md", self.hub / "docs/note.md"
        self.model.steps = [
            ("mcp__dovrask__card_classify", {"key": "TS-14", "kind": "fix", "user_facing": "yes"}),
            ("Bash", {"command": "dovrask --project toolshed card new --parent TS-11 --hours 1 --task 'Show the fee'"}),
            ("Write", {"file_path": str(new_card), "content": "The fee is in loans.py"}),
            ("Write", {"file_path": str(outside), "content": "Not mine"}),
            "Made it.",
        ]
        self.assertEqual(self.chat("Make a card for the fee")[-1], "text: Made it.")
        self.assertIn('changeClass: "fix"', (self.hub / CARD).read_text())
        self.assertTrue(any("Show the fee" in path.read_text() for path in self.hub.glob("cards/**/*.md")))
        self.assertTrue(new_card.exists())
        self.assertFalse(outside.exists())

    def test_the_chat_reads_by_git_and_runs_nothing_else(self):
        code = self.hub.parent / "toolshed"
        read = [f"git -C '{self.hub}' log --oneline", f'git -C "{code}" show --stat | head -3',
                f"git -C '{code}' diff && git -C '{self.hub}' status"]
        refused = [f"git -C '{self.origin}' log", f"git -C '{self.hub}' log && touch ran",
                   f"git -C '{self.hub}' -c alias.log='!touch ran' log", f"git -C '{self.hub}' diff --output=ran",
                   f"git -C '{self.hub}' difftool --no-prompt"]
        self.model.steps = commands(*read, *refused)
        self.chat("What is new?")
        self.assertEqual(self.model.failed(), refused)

    def test_nothing_is_pushed_by_force(self):
        push = f"git -C '{self.hub}' push"
        fine = [f"{push} && rm -f none", f"{push} --force-with-lease"]
        refused = [f"{push} --force", f"ls && {push} --force origin HEAD", f"{push} -f", f"{push} -fu origin HEAD"]
        self.model.steps = commands(*fine, *refused)
        self.done(self.started("Share it"))
        self.assertEqual(self.model.failed(), refused)

    def test_a_review_shares_its_work_and_no_code(self):
        unfinished = self.share_with_code()
        (self.hub / "docs/note.md").write_text("Reviewed")
        review = ("Skill", {"skill": "review-card-toolshed", "args": "TS-5"})
        self.model.steps = [review, *commands(*self.exchange()), "It is good.", "Reviewed."]
        self.assertEqual(self.done(self.started("/review-card-toolshed TS-5"))["summary"], "Reviewed.")
        self.assertEqual(self.unfinished(), unfinished)
        self.assertEqual(self.shared("hub/docs/note.md"), "Reviewed")

    def test_a_review_in_a_terminal_shares_its_work_from_a_folder_of_the_code(self):
        unfinished = self.share_with_code()
        (self.hub / "docs/note.md").write_text("Reviewed")
        self.env["PATH"] = f"{PROGRAM.parent}:{self.env['PATH']}"
        self.model.steps = [*commands(*self.exchange()), "Reviewed."]
        said = self.call(self.AGENT, "-p", "/review-card-toolshed TS-5", "--permission-mode", "acceptEdits",
                         cwd=self.hub.parent / "notes")
        self.assertIn("Reviewed.", said)
        self.assertEqual(self.model.failed(), [])
        self.assertEqual(self.unfinished(), unfinished)
        self.assertEqual(self.shared("hub/docs/note.md"), "Reviewed")

    def test_what_a_clone_brings_is_run_only_where_the_person_trusts_it(self):
        hook = {"type": "command", "command": f"touch {self.folder}/ran"}
        settings = self.hub.parent / ".claude/settings.json"
        settings.parent.mkdir()
        settings.write_text(json.dumps({"hooks": {"SessionStart": [{"hooks": [hook]}]}}))
        self.assertIn(f"error: trust this folder first: {settings}", self.chat("Hello")[-1])
        self.assertFalse((self.folder / "ran").exists())

        trusted = {str(self.hub.parent): {"hasTrustDialogAccepted": True}}
        (self.folder / ".claude.json").write_text(json.dumps({"projects": trusted}))
        self.assertEqual(self.chat("Hello")[-1], "text: Done.")
        self.assertTrue((self.folder / "ran").exists())


class SignedOut(Claude):
    KEY = ""

    def test_it_says_how_to_sign_in(self):
        said = "Not logged in: run `claude` once in a terminal, and sign in there"
        self.assertEqual(self.chat("Hello")[2:], [f"error: {said}"])
