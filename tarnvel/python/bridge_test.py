"""What the browser tests cannot tell: each rule of the guard, an engine that fails, and other plugins."""
import json
import logging
import os
import shutil
import sys
import tempfile
import unittest
from pathlib import Path
from types import SimpleNamespace
from unittest import mock

from mkdocs.commands.build import build
from mkdocs.config import load_config
from mkdocs.exceptions import PluginError

from tarnvel.guard import clean, escape_once
from tarnvel.site_hooks import make_hooks

PROGRAM = os.environ["TARNVEL_PROGRAM"]
OURS = "<script>\nours();\n</script>"


class GuardTest(unittest.TestCase):
    def test_keeps_what_can_do_no_harm(self):
        for page in (
            '<p class="a" data-x="&lt;" style="color:red">1 &lt; 2 <a href="https://a.example/a.md?b&amp;c">d</a></p>',
            '<a href="../a%20b.html#c:d">e</a><a href="mailto:a@b.example">f</a><img src="a.png" width="4">',
            '<ul><li>one<li>two</ul><input type="checkbox" disabled="">',
            '<script type="application/json" id="a-data">{"users":["\\u003c"]}</script>',
            OURS,
        ):
            self.assertEqual(clean(page, OURS), page)

    def test_drops_attributes_that_run_load_or_lead_nowhere(self):
        for attribute in (
            "onclick=x()",
            "/onclick='x()'",
            'href=" Java\tScript:x()"',
            'href="&#106;avascript&colon;x()"',
            'href="data:text/html,x"',
            'href="../../docs/plan.md#a"',
            'src="https://a.example/a.png"',
            'src="\\/a.example/a.png"',
            'srcset="//a.example/a.png"',
            'style="background:URL(a)"',
            'style="background:u\\72l(a)"',
            'id="__config"',
            'name="body"',
            'class="a mermaid"',
            'data-md-component="source"',
            'data-clipboard-text="rm -r ~"',
        ):
            self.assertEqual(clean(f"<a {attribute}>x</a>", OURS), "<span>x</span>", attribute)

    def test_shows_all_else_as_text(self):
        for page in (
            "List<string> and <a key, in short",
            "a <textarea> and a </div>",
            "<script>theirs()</script>",
            '<script type="application/json" id="__config">{}</script>',
            '<script type="application/json" id="a">{};theirs();{}</script>',
            '<img src="x onerror=y()',
            "<style>*{}</style><?php <![CDATA[",
        ):
            self.assertEqual(clean(page, OURS), page.replace("<", "&lt;").replace(">", "&gt;"))

    def test_gives_up_a_tag_that_is_left_open(self):
        self.assertEqual(clean("<p>a <b onclick=x()> c</p></b>", OURS), "<p>a &lt;b onclick=x()&gt; c</p>&lt;/b&gt;")

    def test_leaves_no_second_reading(self):
        page = '<textarea><b title="</textarea><img onerror=x()>">b</b></textarea><!-- <i> -->'
        self.assertEqual(
            clean(page, OURS), '<textarea><b title="&lt;/textarea&gt;&lt;img onerror=x()&gt;">b</b></textarea>'
        )
        self.assertEqual(escape_once("<\"&amp;&lt;"), "&lt;&quot;&amp;&lt;")


class EngineTest(unittest.TestCase):
    def test_a_failure_stops_the_build_with_its_reason(self):
        page = SimpleNamespace(meta={}, file=SimpleNamespace(src_path="a.md"))
        for variables, reason in (
            ({"TARNVEL_ENGINE": "", "PATH": ""}, "is not installed"),
            ({"TARNVEL_ENGINE": "/no/such/program"}, "cannot be asked"),
            ({"TARNVEL_ENGINE": shutil.which("true")}, "gave no reply|cannot be asked"),
            ({"TARNVEL_ENGINE": PROGRAM}, "ConfigError: .*tarnvel.yml"),
        ):
            with mock.patch.dict(os.environ, variables), self.assertRaisesRegex(PluginError, reason):
                make_hooks("/no/such/hub")[1]("", page=page)

    def test_rewrites_a_page_as_the_plugins_before_have_left_it(self):
        with tempfile.TemporaryDirectory() as folder, mock.patch.dict(os.environ, TARNVEL_ENGINE=PROGRAM):
            hub = Path(folder)
            (hub / "cards").mkdir()
            (hub / "tarnvel.yml").write_text("")
            (hub / "mkdocs.yml").write_text("site_name: A\ndocs_dir: cards\nnav: [a.md, b.md]\n")
            for name, text in (("a", "Kept"), ("b", "Before")):
                (hub / f"cards/{name}.md").write_text(f"![{text}](x.png#w=4)")
            config = load_config(str(hub / "mkdocs.yml"), theme="material")
            on_pre_build, on_page_markdown = make_hooks(hub)
            events = config["plugins"].events
            events["pre_build"].append(on_pre_build)
            events["page_markdown"] += [lambda text, **_: text.replace("Before", "After"), on_page_markdown]
            build(config)
            for name, text in (("a", "Kept"), ("b", "After")):
                self.assertIn(f'<img alt="{text}" src="x.png" width="4">', (hub / f"site/{name}.html").read_text("utf-8"))

    def test_shows_nothing_that_lies_behind_a_link_out_of_the_hub(self):
        with tempfile.TemporaryDirectory() as folder, mock.patch.dict(os.environ, TARNVEL_ENGINE=PROGRAM):
            hub, home, section = (Path(folder).resolve() / name for name in ("hub", "home", "section"))
            for place in (hub / "cards/own", hub / "docs", home, section):
                place.mkdir(parents=True)
                (place / "a.txt").write_text("")
                (place / "a.md").write_text("# A")
            (hub / "tarnvel.yml").write_text("")
            (hub / "mkdocs.yml").write_text("site_name: <A>\ndocs_dir: cards\n")
            for name, target in (("own/b.txt", home / "a.txt"), ("own/b.md", home / "a.md"), ("own/home", home),
                                 ("own/c.txt", hub / "docs/a.txt"), ("linked", section)):
                (hub / "cards" / name).symlink_to(target)
            config = load_config(str(hub / "mkdocs.yml"), theme="material")
            config["plugins"].events["pre_build"].append(make_hooks(hub)[0])
            build(config)
            shown = {str(file.relative_to(hub / "site")) for file in (hub / "site").rglob("*") if file.is_file()}
            self.assertEqual(
                {name for name in shown if name.startswith(("own", "linked"))},
                {"own/a.txt", "own/a.html", "own/c.txt", "linked/a.html"},
            )
            self.assertIn("<title>&lt;A&gt;", (hub / "site/index.html").read_text("utf-8"))


class SearchTest(unittest.TestCase):
    def test_reads_the_hubs_language_where_the_theme_can(self):
        for language, languages in (
            ("ru", ["en", "ru"]),
            ("pt-BR", ["en", "pt"]),
            ("ja", ["ja"]),
            ("en", None),
            ("zh", None),
            ("Russian", None),
            ("xx", None),
        ):
            with tempfile.TemporaryDirectory() as folder, mock.patch.dict(os.environ, TARNVEL_ENGINE=PROGRAM):
                hub = Path(folder)
                (hub / "cards").mkdir()
                (hub / "tarnvel.yml").write_text(f"project: {{language: {language}}}\n")
                (hub / "mkdocs.yml").write_text("site_name: A\ndocs_dir: cards\n")
                (hub / "cards/a.md").write_text("A")
                config = load_config(str(hub / "mkdocs.yml"), theme="material")
                on_pre_build, _ = make_hooks(hub)
                config["plugins"].events["pre_build"].append(on_pre_build)
                build(config)
                index = json.loads((hub / "site/search/search_index.json").read_text("utf-8"))
                self.assertEqual(index["config"]["lang"], languages or ["en"], language)


if __name__ == "__main__":
    logging.disable(logging.WARNING)
    unittest.main(warnings="ignore")
