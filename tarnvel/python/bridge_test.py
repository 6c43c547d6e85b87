"""What the browser tests cannot tell: each rule of the guard, an engine that fails, and other plugins."""
import contextlib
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
from mkdocs.exceptions import Abort, PluginError

from tarnvel.door import Door
from tarnvel.guard import clean, escape_once
from tarnvel.site_hooks import make_hooks

PROGRAM = os.environ["TARNVEL_PROGRAM"]
OURS = "<script>\nours();\n</script>"


@contextlib.contextmanager
def site_of_a_hub(settings=""):
    """The folder of a new hub, and MkDocs' configuration for it."""
    with tempfile.TemporaryDirectory() as folder, mock.patch.dict(os.environ, TARNVEL_ENGINE=PROGRAM):
        hub = Path(folder)
        (hub / "cards").mkdir()
        (hub / "tarnvel.yml").write_text("")
        (hub / "mkdocs.yml").write_text("site_name: A\ndocs_dir: cards\n" + settings)
        yield hub, load_config(str(hub / "mkdocs.yml"), theme="material")


class GuardTest(unittest.TestCase):
    def test_keeps_what_can_do_no_harm(self):
        for page in (
            '<p class="a" data-x="&lt;" style="color:red">1 &lt; 2 <a href="https://a.example/a.md?b&amp;c">d</a></p>',
            '<div style="position:relative;height:330px;margin:4px 0 10px 0"><b class="md-button">g</b></div>',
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
            'style="color:red;POSITION : fixed"',
            'style="position/**/:fixed"',
            'style="position:relative;height:9000px;top:-900px;background:white"',
            'style="margin:0 0 0 -900px"',
            'style="height:9000px;translate:0 -900px"',
            'class="a md-overlay"',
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
        with site_of_a_hub("nav: [a.md, b.md]\n") as (hub, config):
            for name, text in (("a", "Kept"), ("b", "Before")):
                (hub / f"cards/{name}.md").write_text(f"![{text}](x.png#w=4)")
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
            (hub / "tarnvel.yml").write_text("sections: [{name: linked}]")
            (hub / "mkdocs.yml").write_text("site_name: <A>\ndocs_dir: cards\n")
            for name, target in (("own/b.txt", home / "a.txt"), ("own/b.md", home / "a.md"), ("own/home", home),
                                 ("own/c.txt", hub / "docs/a.txt"), ("own/d.txt", "gone"),
                                 ("own/e.txt", hub / "x.secrets.env"), ("Notes", home), ("linked", section)):
                (hub / "cards" / name).symlink_to(target)
            (hub / "x.secrets.env").write_text("")
            config = load_config(str(hub / "mkdocs.yml"), theme="material")
            config["plugins"].events["pre_build"].append(make_hooks(hub)[0])
            build(config)
            shown = {str(file.relative_to(hub / "site")) for file in (hub / "site").rglob("*") if file.is_file()}
            self.assertEqual(
                {name for name in shown if name.startswith(("own", "Notes", "linked"))},
                {"own/a.txt", "own/a.html", "own/c.txt", "linked/a.html"},
            )
            self.assertIn("<title>&lt;A&gt;", (hub / "site/index.html").read_text("utf-8"))

    def test_empties_no_folder_but_its_own(self):
        with site_of_a_hub() as (hub, config):
            config["plugins"].events["pre_build"].append(make_hooks(hub)[0])
            page = hub / "site/page.html"
            page.parent.mkdir()
            page.write_text("By hand")
            with self.assertLogs("mkdocs", "ERROR") as told, self.assertRaises(Abort):
                build(config)
            self.assertIn(f"would replace what lies in {hub.resolve() / 'site'}, ", told.output[0])
            self.assertEqual(page.read_text(), "By hand")
            page.unlink()
            # Ended before it is whole, it is still known.
            with mock.patch("mkdocs.structure.files.Files.copy_static_files", side_effect=KeyboardInterrupt):
                with self.assertRaises(KeyboardInterrupt):
                    build(config)
            page.write_text("Left from then")
            build(config)
            self.assertFalse(page.exists())

    def test_puts_no_script_in_the_place_of_the_themes(self):
        with site_of_a_hub() as (hub, config):
            theme = Path(next(place for place in config["theme"].dirs if os.path.isdir(f"{place}/assets")))
            script = next(theme.glob("assets/javascripts/bundle.*.js"))
            own = hub / "cards" / script.relative_to(theme)
            own.parent.mkdir(parents=True)
            own.write_text("theirs()")
            config["plugins"].events["pre_build"].append(make_hooks(hub)[0])
            build(config)
            self.assertEqual((hub / "site" / script.relative_to(theme)).read_bytes(), script.read_bytes())


class SettingsTest(unittest.TestCase):
    def test_what_a_team_has_set_has_its_effect(self):
        with tempfile.TemporaryDirectory() as folder, mock.patch.dict(os.environ, TARNVEL_ENGINE=PROGRAM):
            hub = Path(folder)
            (hub / "cards").mkdir()
            (hub / "tarnvel.yml").write_text("")
            (hub / "cards/a.md").write_text("---\nhide: [toc, '<b>']\n---\n# A")
            for font, loaded in (("", False), (", font: {text: Inter}", True)):
                (hub / "mkdocs.yml").write_text(
                    f"site_name: Crumb & Co\ndocs_dir: cards\ntheme: {{name: material{font}}}\n"
                )
                config = load_config(str(hub / "mkdocs.yml"))
                on_pre_build, on_page_markdown = make_hooks(hub)
                config["plugins"].events["pre_build"].append(on_pre_build)
                config["plugins"].events["page_markdown"].append(on_page_markdown)
                build(config)
                page = (hub / "site/a.html").read_text("utf-8")
                self.assertEqual("family=Inter" in page, loaded)
                self.assertEqual("fonts.googleapis" in page, loaded)
            self.assertIn('title="Crumb &amp; Co"', page)
            self.assertRegex(page, r'data-md-type="toc" hidden')
            self.assertNotRegex(page, r'data-md-type="navigation" hidden')


class DoorTest(unittest.TestCase):
    def test_lets_in_this_user_on_the_sites_own_pages(self):
        finish = mock.Mock()
        server = SimpleNamespace(server_port=80, server_address=("127.0.0.1", 80), finish_request=finish)
        server.get_app = lambda: lambda environ, start: "page"
        server.set_app = lambda app: setattr(server, "app", app)
        engine = mock.Mock(side_effect=[{"foreign": True}, {"foreign": False}, PluginError(""), {"foreign": False}])
        Door(server, engine)
        request = mock.Mock(**{"getpeername.side_effect": [("127.0.0.1", 5), OSError()]})
        for _ in range(4):
            server.finish_request(request, ("127.0.0.1", 5))
        self.assertEqual(engine.call_args[0][0], {"do": "visitor", "from": 5, "to": 80})
        finish.assert_called_once()

        for headers, let_in in (
            ({"HOST": "localhost:80"}, True),
            ({"HOST": "127.0.0.1:80", "SEC_FETCH_SITE": "same-origin"}, True),
            ({"HOST": "127.0.0.1:80", "SEC_FETCH_SITE": "cross-site", "SEC_FETCH_MODE": "navigate"}, True),
            ({"HOST": "127.0.0.1:80", "SEC_FETCH_SITE": "cross-site", "SEC_FETCH_MODE": "no-cors"}, False),
            ({"HOST": "evil.example:80"}, False),
            ({}, False),
        ):
            environ = {f"HTTP_{name}": value for name, value in headers.items()}
            self.assertEqual(server.app(environ, mock.Mock()) == "page", let_in, headers)

    def test_waits_while_nobody_looks(self):
        server = mock.Mock(server_port=80, server_address=("127.0.0.1", 80))
        with mock.patch("tarnvel.door.time") as time:
            time.monotonic.return_value = 0
            door = Door(server, None)
            (answer_visitor,) = server.set_app.call_args[0]
            time.monotonic.return_value = 60
            door.wait_for_visitor()
            time.sleep.assert_not_called()
            time.monotonic.return_value = 600
            time.sleep.side_effect = lambda _: answer_visitor({"HTTP_HOST": "localhost:80"}, mock.Mock())
            door.wait_for_visitor()
            time.sleep.assert_called_once()


class SearchTest(unittest.TestCase):
    def test_reads_the_hubs_language_where_the_theme_can(self):
        for language, title, languages in (
            ("ru", "A", ["en", "ru"]),
            ("pt-BR", "A", ["en", "pt"]),
            ("ja", "A", ["ja"]),
            ("en", "Выдать книгу", ["en"]),
            ("uk", "A", None),
            ("zh", "A", None),
            ("Russian", "A", None),
            ("xx", "A", None),
            ("''", "Выдать книгу", ["en", "ru"]),
            ("''", "本を貸し出す", ["ja"]),
            ("''", "책을 빌려 주기", None),
            ("''", "Wypożyczyć książkę", None),
            ("''", "Größe und Café, ein Я" + "a" * 99, ["en"]),
        ):
            with tempfile.TemporaryDirectory() as folder, mock.patch.dict(os.environ, TARNVEL_ENGINE=PROGRAM):
                hub = Path(folder)
                (hub / "cards").mkdir()
                (hub / "tarnvel.yml").write_text(f"project: {{language: {language}}}\n")
                (hub / "mkdocs.yml").write_text("site_name: A\ndocs_dir: cards\n")
                (hub / "cards/a.md").write_text(
                    f"---\ncard: {{key: A, task: '{title}'}}\n---\n" + "Replace every hint. " * 99, "utf-8"
                )
                config = load_config(str(hub / "mkdocs.yml"), theme="material")
                on_pre_build, _ = make_hooks(hub)
                config["plugins"].events["pre_build"].append(on_pre_build)
                build(config)
                index = json.loads((hub / "site/search/search_index.json").read_text("utf-8"))
                self.assertEqual(index["config"]["lang"], languages or ["en"], language)
                for page in ("a", "404"):  # Where the theme cannot read words, it leaves them whole.
                    trims = "trimmer" in (hub / f"site/{page}.html").read_text("utf-8")
                    self.assertEqual(trims, bool(languages), f"{page} in {language} {title}")


if __name__ == "__main__":
    logging.disable(logging.WARNING)
    unittest.main(warnings="ignore")
