"""One story goes the whole way, from the manager's words to a published release with its guide."""

import base64
import json

from board import NEW, SOURCES, BoardTest, swap

FOLDER = "cards/members/members-help-themselves/rate-a-tool"
STORY, CARD = f"{FOLDER}/ts-20.md", f"{FOLDER}/ts-21.md"
NOTE, GUIDE = "cards/communications/rel-v1.md", "cards/communications/guide-v1.md"
RELEASE, STAGED = "releases/v1/release.json", "cards/_files/guide-v1"


def upload(name, content):
    return [{"name": name, "content_b64": base64.b64encode(content).decode()}]


def log(text):
    return f"+- _DAY — {text}_"


def move(old, new):
    """The lines of a card that goes from one status to another; each is a name and a progress."""
    return swap(f"  status: {old[0]}", f"  status: {new[0]}") + swap(f"  progress: {old[1]}", f"  progress: {new[1]}")


ACTIVE, REVIEW, REWORK, CLOSED = ("In Progress", 50), ("To Test", 90), ("Revise", 60), ("Done", 100)


class Story(BoardTest):
    AGENT = SOURCES / "tests/fake_agent.py"

    def test_the_whole_way(self):
        self.file_it()
        self.break_it_down()
        self.work_on_its_card()
        self.change_its_request()
        self.write_the_note()
        self.publish_the_note()
        self.write_the_guide()
        self.publish_the_guide()

    def agent_answers(self, answer):
        self.agent_does({"say": json.dumps(answer)})

    def rewrite(self, path, script):
        """A step in which the agent edits a file of the hub."""
        return {"run": f"sed -i '{script}' '{self.hub / path}'"}

    def file_it(self):
        filed = self.post("hierarchy", action="node", type="story", parent="TS-10", title="Rate a tool",
                          text="Members give a tool one to five stars.", files=upload("sketch.png", b"sketch"))
        self.assertEqual(filed["path"], STORY)
        self.expect_changes({STORY: NEW, "cards/_files/ts-20/sketch.png": NEW})
        self.assertEqual([file["name"] for file in self.get("card/TS-20")["files"]], ["sketch.png"])

        self.agent_answers({"readback": "You want ratings.", "acceptance": ["A member can give stars"]})
        self.done("intake/" + self.post("intake", key="TS-20")["job"])
        self.assertIn("cards/_files/ts-20/sketch.png", (self.folder / "log").read_text())
        self.expect_changes({STORY: [
            "-_Empty until the team restates the request here._",
            "+You want ratings.",
            "-- <drafted by the agent, approved by the manager — business language, observable outcomes>",
            "+- A member can give stars",
            log("✏ 2 sections edited by ines (intake): 🤖 Reading back · ✅ Acceptance"),
        ]})

    def break_it_down(self):
        self.agent_answers({"cards": [{"title": "Stars on the page of a tool", "hours": 3, "layer": "frontend"},
                                      {"title": "A prize for the best tool"}]})
        self.done("breakdown/" + self.post("breakdown", key="TS-20")["job"])
        self.assertEqual(len(self.get("breakdown")["proposal"]["cards"]), 2)
        self.expect_changes({"cards/_files/.plan/breakdown-ts-20.json": NEW})

        self.assertEqual(self.post("breakdown", action="apply", cards=[0])["created"], ["TS-21"])
        self.expect_changes({CARD: NEW, "cards/_files/.plan/breakdown-ts-20.json":
                             swap('  "status": "proposed",', '  "status": "applied",')})

    def work_on_its_card(self):
        self.post("card/TS-21", set={"status": "In Progress", "assignee": "mira"}, actor="mira")
        self.expect_changes({CARD: [
            *swap("  status: To Do", "  status: In Progress"),
            *swap('  assignee: ""', '  assignee: "mira"'),
            "+  progress: 50",
            log("status=In Progress, assignee=mira, progress=50 by mira (live board)"),
        ]})
        self.hand_over(ACTIVE)

        self.post("card/TS-21", status=400, action="revise")
        self.expect_changes({})
        self.post("card/TS-21", action="revise", note="Half stars are missing")
        self.expect_changes({CARD: [*move(REVIEW, REWORK),
                                    log("→ **Revise** by ines (live board): Half stars are missing")]})
        self.hand_over(REWORK)
        self.accept("TS-21", CARD)

    def hand_over(self, status):
        self.post("card/TS-21", set={"status": "To Test"}, actor="mira")
        self.expect_changes({CARD: [*move(status, REVIEW), log("status=To Test, progress=90 by mira (live board)")]})

    def accept(self, key, path):
        self.post("card/" + key, action="accept")
        self.expect_changes({path: [*move(REVIEW, CLOSED), "+  finishedOn: DAY",
                                    log("ACCEPTED → **Done** by ines (live board)")]})

    def change_its_request(self):
        request = next(part for part in self.get("card/TS-20")["sections"] if "Request" in part["heading"])
        self.agent_answers({"cards": [{"key": "TS-21", "outdated": False, "why": "The stars stay."}],
                            "summary": "No card covers the comments."})
        text = request["text"].replace("five stars.", "five stars. They may add a comment of 200 characters.")
        self.post("card/TS-20/sections",
                  sections=[{"heading": request["heading"], "base_sha": request["sha"], "text": text}])
        scope = self.until("scope/TS-20", lambda scope: scope["job"]["status"] != "running")
        self.assertEqual((scope["scope"], scope["verdict"]["summary"]), ("changed", "No card covers the comments."))
        self.expect_changes({"cards/_files/ts-20/scope/TIME.md": NEW, STORY: [
            *swap("Members give a tool one to five stars.",
                  "Members give a tool one to five stars. They may add a comment of 200 characters."),
            "+  scope: changed",
            log("✏ request edited by ines (live board)"),
            log("⚠ scope changed (material) by ines: +1 −0 unit(s) in 📝 Request — the plan may be outdated; "
                "Keep the plan or Re-plan"),
        ]})

        self.post("hierarchy", action="scope-keep", key="TS-20")
        self.expect_changes({STORY: ["-  scope: changed", log("plan kept by ines after the scope change of DAY")]})

    def write_the_note(self):
        preview = self.post("release/scope", lane="done")
        self.assertEqual([row["key"] for row in preview["rows"]], ["TS-3", "TS-4", "TS-12", "TS-21"])
        self.expect_changes({})

        self.agent_does(
            self.rewrite(NOTE, r"/^<one bullet/,/^## 📋/c\- **Tools** — you can rate them.\n\n## 📋 Traceability"),
            {"say": "Written."})
        started = self.post("release/v1/write", lane="done", title="Stars: at last",
                            exclude=[{"key": "TS-3"}, {"key": "TS-4"}, {"key": "TS-12"}])
        self.done("release/job/" + started["job"])
        self.expect_changes({RELEASE: NEW, NOTE: NEW, "cards/_files/rel-v1/.drafted": NEW,
                             "cards/communications/_progress.md": NEW,
                             "tarnvel.yml": ["+  - name: communications", "+    title: 📣 Communications",
                                             "+    aliases: []"]})

        self.post("release/scope", tag="v1", kind={"TS-21": "feature"})
        self.expect_changes({
            RELEASE: ['-    "decisions": {},', '+    "decisions": {', '+      "TS-21": {', '+        "kind": "feature",',
                      '+        "by": "ines",', '+        "on": "DAY"', "+      }", "+    },"],
            CARD: ['+  changeClass: "feature"', log("classified for release v1 by ines")],
        })

    def publish_the_note(self):
        self.assertEqual(self.post("release/v1/publish", status=400)["error"],
                         "the note REL-V1 is To Test — accept it first")
        self.expect_changes({})
        self.accept("REL-V1", NOTE)

        origin = self.folder / "origin.git"
        self.call("git", "init", "--bare", origin)
        self.call("git", "remote", "add", "origin", origin)
        published = self.post("release/v1/publish")
        self.assertEqual((published["stamped"], published["push"]), (["TS-21"], ""))
        self.assertEqual(self.call("git", "status", "--short"), "")
        self.assertEqual(self.call("git", "log", "--all", "-1", "--format=%s", cwd=origin), "release v1\n")
        self.expect_changes({
            "releases/v1/index.md": NEW,
            RELEASE: [*swap('    "status": "draft",', '    "status": "published",'),
                      *swap('    "deploy_date": null,', '    "deploy_date": "DAY",'),
                      *swap('    "published": null', '    "published": {'),
                      '+      "by": "ines",', '+      "on": "DAY"', "+    }"],
            CARD: ["+  releasedIn: [v1]", log("released in v1 by ines")],
        })
        self.assertEqual(self.read("releases/v1/index.md"),
                         "# Stars: at last\n\n_Release v1 · DAY_\n\n"
                         "## ✨ What's new\n\n- **Tools** — you can rate them.\n")

    def write_the_guide(self):
        dovrask = "dovrask --project toolshed "
        self.agent_does(
            {"run": dovrask + "guide stage v1 --new rating --title Rating"},
            {"write": str(self.hub / STAGED / "chapters/rating.md"),
             "text": "# Rating\n\n## Give stars\n\n![The stars](../stars.png)\n"},
            {"run": dovrask + "guide diff v1"},
            self.rewrite(GUIDE, r"/^<one bullet/,/Delete this hint/c\- **Rating** — how to give stars."),
            {"say": "Written."})
        self.done("release/job/" + self.post("release/v1/write", output="user-guide")["job"])
        self.expect_changes({GUIDE: NEW, f"{STAGED}/.drafted": NEW, f"{STAGED}/chapters/rating.md": NEW})
        self.assertIn("| rating | new | Give stars |", self.read(GUIDE))

        self.post("card/GUIDE-V1/files", files=upload("stars.png", b"stars"))
        self.expect_changes({f"{STAGED}/stars.png": NEW, GUIDE: [log("📎 1 file(s) attached by ines: stars.png")]})

    def publish_the_guide(self):
        self.accept("GUIDE-V1", GUIDE)
        self.assertEqual(self.post("release/v1/publish-guide", status=400)["error"],
                         "stars.png is not flagged clean — look at it and flag it first")
        self.expect_changes({})
        self.post("files/clean", key="GUIDE-V1", name="stars.png")
        self.expect_changes({f"{STAGED}/.clean.json": NEW, GUIDE: [log("🖼 stars.png flagged clean by ines")]})

        self.assertEqual(self.post("release/v1/publish-guide")["push"], "")
        documented = ["+  documentedIn: [v1]", log("documented in v1 by ines")]
        self.expect_changes({"guide/rating.md": NEW, "guide/img/stars.png": NEW, "guide/index.md": NEW,
                             CARD: documented, GUIDE: documented})
        self.assertEqual(self.read("guide/rating.md"), "# Rating\n\n## Give stars\n\n![The stars](img/stars.png)\n")
        self.assertEqual([(row["kind"], row["status"]) for row in self.get("release/list")["rows"]],
                         [("release-note", "published"), ("user-guide", "published")])
        self.assertEqual({hit["path"] for hit in self.get("release/search?q=stars")["hits"]},
                         {"releases/v1/index.md", "guide/rating.md"})
