"""On a machine without an agent every request does what can be done without one, or says what to do."""

from board import NEW, BoardTest, swap

NO_BREAKDOWN = ("no agent available on this machine — use the Manual breakdown, or connect a runner for the "
                "intelligent one")
NO_WRITER = "no agent available on this machine — the writer needs a local agent or a connected runner"


class NoAgent(BoardTest):
    def test_every_request(self):
        self.refusals()
        self.inbox()
        self.knowledge()
        self.planning()
        self.verdict()
        self.assertNotIn("running", [job["status"] for job in self.get("jobs")["jobs"]])

    def refusals(self):
        runner = self.post("verify-runner")
        self.assertEqual((runner["ok"], runner["found"]), (False, False))
        self.assertIn("Install", runner["installHint"])
        for action in ("propose", "refine", "ground"):
            self.assertEqual(self.post("breakdown", status=409, action=action, key="TS-18")["error"], NO_BREAKDOWN)
        self.assertEqual(self.post("hierarchy", status=409, action="scope-replan", key="TS-15")["error"],
                         NO_BREAKDOWN)
        self.assertEqual(self.post("breakdown", action="discard")["status"], "none")
        for output in ("release-note", "user-guide"):
            self.assertEqual(self.post("release/v1/write", status=409, output=output)["error"], NO_WRITER)
        self.post("ingest/confirm", status=409)
        for table in ("jobs", "addcards", "intake", "breakdown", "release/job"):
            self.assertEqual(self.get(table + "/0123456789ab", status=404)["error"], "unknown job")
        self.post("breakdown/0123456789ab/answer", status=404, id="q")
        self.assertEqual(self.get("jobs")["jobs"], [])
        self.expect_changes({})

    def inbox(self):
        self.assertEqual(self.post("jobs", message="Tidy the docs"), {
            "ok": True, "mode": "inbox",
            "note": "no local Claude Code found — queued in the inbox for the next agent session"})
        self.assertEqual(self.post("chat", message="What is next?")["mode"], "inbox")
        intake = self.post("intake", key="ts-18")
        self.assertEqual(intake["mode"], "none")
        job = self.get("intake/" + intake["job"])
        self.assertEqual((job["status"], job["created"]), ("done", []))
        self.expect_changes({"cards/_inbox.md": [
            "+- _DAY — **ines**: Tidy the docs_",
            "+- _DAY — **ines**: What is next?_",
            "+- _DAY — **ines**: Intake of TS-18: read the request back and draft its acceptance_",
        ]})

    def knowledge(self):
        self.assertEqual(self.get("knowledge")["status"], "idle")
        (self.folder / "prices.md").write_text("A drill costs nothing.\n")
        self.post("knowledge/sources", add={"path": str(self.folder / "prices.md")})
        waiting = self.get("knowledge")["pending"]
        self.expect_changes({
            "tarnvel.yml": ['+  - { path: "../../prices.md", kind: "docs" }'],
            "cards/_files/.sources.json": [
                "+    {", '+      "rel": "cards/_files/sources/prices.md",', '+      "kind": "markdown",',
                '+      "note": "",', '+      "origin": "../../prices.md",', '+      "added": "DAY"', "+    },"],
            "cards/_files/sources/prices.md": NEW,
        })

        for path, fields, mode in (("knowledge", {}, "incremental"), ("ingest", {"pending": True}, "ingest")):
            self.assertEqual(self.post(path, **fields), {"ok": True, "mode": "degraded"})
            poll = self.get("knowledge")
            self.assertEqual(poll["result"], {"mode": mode, "degraded": True, "analyzed": 0})
            self.assertEqual(poll["pending"], waiting, "nobody has read them")
        self.expect_changes({"docs/summary.md": NEW})

    def planning(self):
        self.assertEqual(self.post("discover", requirement="# Repairs\n- Report a broken tool\n"),
                         {"ok": True, "mode": "seed", "status": "proposed"})
        self.expect_changes({"cards/_files/.plan/proposal.json": NEW})
        approved = self.post("plan/approve", plan=self.get("discover")["proposal"]["plan"])
        self.assertEqual((approved["sections"], approved["created"]), (["repairs"], ["TS-20"]))
        self.expect_changes({
            "cards/_files/.plan/proposal.json":
                swap('  "status": "proposed",', '  "status": "approved",') + swap('  "by": "manager",', '  "by": "ines",'),
            "cards/repairs/_progress.md": NEW,
            "cards/repairs/general/ts-20.md": NEW,
            "tarnvel.yml": ["+  - name: repairs", "+    title: Repairs", "+    aliases: []"],
        })

        added = self.post("addcards", section="repairs", requirement="Mark a tool as mended")
        self.assertEqual(added["mode"], "seed")
        self.assertEqual(self.done("addcards/" + added["job"])["created"], ["TS-21"])
        self.expect_changes({"cards/repairs/general/ts-21.md": NEW})

    def verdict(self):
        self.assertEqual(self.post("scope/TS-15/check")["mode"], "none")
        scope = self.get("scope/TS-15")
        self.assertEqual((scope["job"]["status"], scope["verdict"]["none"]), ("done", "no agent available"))
        self.expect_changes({"cards/_files/ts-15/scope/TIME.md":
                             ["+", "+## Verdict", "+", "+verdict: none — no agent available"]})
