"""What a person gets wrong is answered with a sentence, and the server goes on."""

import json
import re

from board import SOURCES, BoardTest

CARD = {"title": "A page of open repairs", "hours": 2}


class Refusals(BoardTest):
    def goes_on(self):
        self.assertTrue(self.get("board")["ok"])

    def test_of_a_breakdown(self):
        for status, story, cards in (
            (400, "TS-18", [{**CARD, "hours": 0}]),
            (400, "TS-18", [{**CARD, "title": " "}]),
            (400, "TS-18", []),
            (404, "TS-99", [CARD]),
        ):
            with self.subTest(story=story, cards=cards):
                reply = self.post("hierarchy", status=status, action="breakdown", story=story, cards=cards)
                self.assertTrue(reply["error"])
                self.goes_on()
        self.expect_changes({})

    def test_while_the_settings_cannot_be_read(self):
        self.post("discover", requirement="# Repairs\n- Report a broken tool\n")
        plan = self.get("discover")["proposal"]["plan"]
        settings = self.hub / "tarnvel.yml"
        sound = settings.read_text()
        settings.write_text(sound + "\nsections: [\n")
        # Pages that were still being made may complain, too.
        self.complaints = "((POST .*/plan/approve|The pages of .* were not rebuilt): ConfigError: .*\n)+"
        self.assertIn("tarnvel.yml", self.post("plan/approve", status=500, plan=plan)["error"])
        settings.write_text(sound)
        self.goes_on()

    def test_of_nonsense_at_every_route(self):
        routes = (SOURCES / "tarnvel/web/server/routes.cpp").read_text()
        paths = re.findall(r'\{"POST", "([^/"][^"]*)"', routes)
        self.assertGreater(len(paths), 30)
        names = set(re.findall(r'(?:get|text|has)\("(\w+)"\)', "".join(
            source.read_text() for source in (SOURCES / "tarnvel/web/api").rglob("*.cpp"))))
        for path in paths:
            for nonsense in ([], {}, {"a": []}, "…", -1):
                with self.subTest(path=path, fields=nonsense):
                    fields = json.dumps(dict.fromkeys(names, nonsense))
                    reply = self.request("POST", path.replace("*", "TS-99"), fields, status=None)
                    self.assertIn("ok", reply)
        self.goes_on()
