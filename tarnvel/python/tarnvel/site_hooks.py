"""Lets MkDocs call the engine, which runs beside it as `tarnvel site hooks HUB`."""
import atexit
import contextlib
import functools
import json
import os
import re
import shutil
import subprocess
import sys
import threading
from collections.abc import Mapping

from markupsafe import Markup
from mkdocs.exceptions import PluginError

from .guard import Guard, escape_once
from .serving import Follower, end_with_input


def _plain(value, levels):
    """The value as JSON can hold it, down to so many levels: YAML may refer to itself without end."""
    if value is None or isinstance(value, str):
        return value
    if isinstance(value, (int, float)):
        return value if abs(value) <= sys.float_info.max else "inf"  # to the engine, no number
    if isinstance(value, Mapping):
        return {str(key): _plain(item, levels - 1) for key, item in value.items()} if levels else None
    if isinstance(value, (list, tuple)):
        return [_plain(item, levels - 1) for item in value] if levels else None
    return str(value)


class _Engine:
    """One child process, asked with a line of JSON and answering with one."""

    def __init__(self, hub_dir):
        self._hub_dir = os.fspath(hub_dir)
        self._child = None
        self._lock = threading.Lock()
        atexit.register(self._stop)

    def ask(self, message):
        with self._lock:
            try:
                if self._child is None or self._child.poll() is not None:
                    self._start()
                self._child.stdin.write(json.dumps(message).encode("ascii") + b"\n")
                self._child.stdin.flush()
                reply = json.loads(self._child.stdout.readline())
            except OSError as error:
                self._stop()
                raise PluginError(f"the Tarnvel engine cannot be asked — {error}") from error
            except ValueError as error:
                self._stop()
                raise PluginError("the Tarnvel engine gave no reply") from error
        if not reply["ok"]:
            raise PluginError(reply["error"])
        for line in reply["print"]:
            print(line, flush=True)
        return reply

    def _start(self):
        self._stop()
        program = os.environ.get("TARNVEL_ENGINE") or shutil.which("tarnvel") or shutil.which("dovrask")
        if not program:
            raise PluginError("the Tarnvel engine is not installed — neither tarnvel nor dovrask is on the PATH")
        self._child = subprocess.Popen(
            [program, "site", "hooks", self._hub_dir], stdin=subprocess.PIPE, stdout=subprocess.PIPE
        )

    def _stop(self):
        child, self._child = self._child, None
        if child is None:
            return
        try:
            child.communicate(timeout=5)
        except subprocess.TimeoutExpired:
            child.kill()
            child.wait()


class _Rewriter:
    """Has the engine rewrite the pages: all at once, as waking it for each costs more than the work."""

    def __init__(self, engine):
        self._engine = engine
        self._ahead = {}  # by file, what was asked and the answer

    def read_ahead(self, _nav, *, config, files, **_):
        asked = {}
        for file in files.documentation_pages():
            if file.page:
                file.page.read_source(config)
                file.page.read_source = lambda config: None  # MkDocs would do it all again
                asked[file.src_path] = self._question(file.page.markdown, file.page)
        answers = self._engine.ask({"do": "pages", "pages": list(asked.values())})["markdown"]
        self._ahead = dict(zip(asked, zip(asked.values(), answers)))

    def rewrite(self, markdown, page):
        question = self._question(markdown, page)
        asked, answer = self._ahead.pop(page.file.src_path, (None, None))
        # A plugin may have changed the page since.
        return answer if asked == question else self._engine.ask({"do": "page", **question})["markdown"]

    @staticmethod
    def _question(markdown, page):
        # The card's single values are all that the engine reads of the front matter.
        return {"markdown": markdown, "meta": {"card": _plain(page.meta.get("card"), levels=1)}}


def _check_settings(engine, config):
    """Whoever started us runs nothing that nobody has agreed to, also when a pull has brought it since."""
    if os.environ.get("TARNVEL_SITE_HUB"):
        engine.ask({"do": "settings", "file": config["config_file_path"]})


def _leave_foreign_files_out(engine, files, config):
    """Links come with a stranger's clone, and may lead to anything that its reader has on the machine."""
    docs = os.path.realpath(config["docs_dir"])
    linked = {}
    for file in files:
        path = os.path.join(docs, os.path.normpath(file.src_path))
        # The theme's own files lie elsewhere.
        if os.path.lexists(path) and os.path.realpath(path) != path:
            linked[path] = file
    if linked:
        for path in engine.ask({"do": "links", "docs_dir": docs, "paths": list(linked)})["foreign"]:
            files.remove(linked[path])
    return files


def _keep_theme(files, config):
    """A script of the hub's in the place of the theme's would run on every page."""
    theme, docs = config["theme"], config["docs_dir"]
    covering = [
        file
        for file in (*files.javascript_files(), *files.css_files())
        if os.path.isfile(os.path.join(docs, file.src_path))
        and any(os.path.isfile(os.path.join(folder, file.src_path)) for folder in theme.dirs)
    ]
    for file in covering:
        files.remove(file)
    if covering:
        files.add_files_from_theme(theme.get_env(), config)
    return files


def _copy_mark(files):
    """By this file the next build knows whose folder the site is, also when this one is interrupted."""
    mark = files.get_file_from_path("assets/daily-efficiency.js")
    if mark:
        mark.copy_file()
    return files


def _read_any_page(*_, page, **__):
    """One file that is no UTF-8, or a link that leads nowhere, would end the whole build."""
    try:
        with open(page.file.abs_src_path, encoding="utf-8-sig", errors="replace") as source:
            return source.read()
    except OSError:
        return ""


def _apply(config, reply):
    if "nav" in reply:
        config["nav"] = reply["nav"]
    for name in ("extra_css", "extra_javascript"):
        config[name].extend(reply.get(name, ()))
    theme = reply.get("theme", {})
    own_themes = [settings.get("theme") for settings in config.user_configs]
    if not any(isinstance(own, Mapping) and "font" in own for own in own_themes):
        theme["font"] = False  # else every page would fetch fonts from the internet that nobody has asked for
    changes = {"extra": reply.get("extra", {}), "theme": theme}
    for name, entries in changes.items():
        with contextlib.suppress(KeyError, TypeError):
            for key, value in entries.items():
                config[name][key] = value
    # The theme prints both as they are, but for one place, where it escapes what does not say that it was.
    for name in ("site_name", "site_description"):
        config[name] = config[name] and Markup(escape_once(config[name]))
    # MkDocs leaves the source of a raw <img> alone: with folder addresses it would point one folder too deep.
    config["use_directory_urls"] = False


def _search_languages(theme, language):
    """Those in which the theme's search can read a hub of that language; none when it has no such one."""
    code = re.match(r"([a-z]{2})(?![a-z])", language.lower())
    # Chinese needs a program that no browser has.
    if not code or code[1] in ("en", "zh"):
        return []
    script = f"assets/javascripts/lunr/min/lunr.{code[1]}.min.js"
    if not any(os.path.isfile(os.path.join(folder, script)) for folder in theme.dirs):
        return []
    # Where words have no blanks between them the search cuts them itself, in one language only.
    return [code[1]] if code[1] in ("hi", "ja", "th") else ["en", code[1]]


# In any other language the theme reads words as English, and cuts all but A to Z off both of their ends. Uncut,
# they begin behind these.
_BEFORE_WORDS = r'[\s\-"([{„“«「『（《]+'
_TRIMMER = re.compile(r'(<script id="__config".*"search\.config\.pipeline": "[^"]*?)trimmer,? *')


def _keep_ends_of_words(html, **_):
    """For releases of the theme that take this setting from the page."""
    return _TRIMMER.sub(r"\1", html)


def _set_search(config, language):
    if re.match(r"(en(glish)?(?![a-z])|$)", language.lower()):
        return
    languages = _search_languages(config["theme"], language)
    changes = {"lang": languages} if languages else {"separator": _BEFORE_WORDS, "pipeline": ["stopWordFilter"]}
    for name, plugin in config["plugins"].items():
        if name.split("/")[-1] == "search":
            # It has copied its settings already.
            copy = getattr(plugin, "search_index", None)
            for settings in (plugin.config, copy.config if copy else {}):
                settings.update({key: value for key, value in changes.items() if key in settings})
    if not languages:
        for event in ("post_page", "post_template"):
            config["plugins"].events[event].append(_keep_ends_of_words)


# Each with the letters by which it is known. Polish stands for all with many accents.
_LANGUAGES = {
    "ru": re.compile("[\u0400-\u04FF]+"),
    "ar": re.compile("[\u0600-\u06FF]+"),
    "hi": re.compile("[\u0900-\u097F]+"),
    "th": re.compile("[\u0E00-\u0E7F]+"),
    "ja": re.compile("[\u3040-\u30FF]+"),
    "ko": re.compile("[\uAC00-\uD7A3]+"),
    "pl": re.compile("[\u00C0-\u024F]+"),
}


def _search_by_letters(_nav, *, config, files, **_):
    """For hubs that name no language: the theme's search would find no word in another script than ours."""
    cards = [file.page.meta.get("card") for file in files.documentation_pages() if file.page]
    # Below its title a new card is English in every hub.
    titles = "".join(str(card.get("task")) for card in cards if isinstance(card, Mapping))
    letters = {language: sum(map(len, script.findall(titles))) for language, script in _LANGUAGES.items()}
    language = max(letters, key=letters.get)
    if letters[language] > len(titles) / 20:
        _set_search(config, language)


def _title(page, markdown):
    # MkDocs gives up on the heading of a page that begins with a comment, and would say " dashboard".
    heading = page.title == " dashboard" and re.search(r"^# (.+)", markdown, re.M)
    return escape_once(heading[1] if heading else str(page.title))


def _hidden_parts(names):
    """What a page's author does not want beside it."""
    return [part for part in ("navigation", "toc", "tags") if isinstance(names, (str, list)) and part in names]


# MkDocs loads the hook file anew for each build of a served site.
@functools.lru_cache(maxsize=None)
def make_hooks(hub_dir):
    """The hooks `on_pre_build` and `on_page_markdown` of the hub in that folder."""
    if os.environ.pop("TARNVEL_SITE_ATTENDED", None):
        end_with_input()
    engine = _Engine(hub_dir)
    rewriter = _Rewriter(engine)
    guard = Guard()
    doorkeeper = _Engine(hub_dir)  # visitors do not wait for a build
    follower = Follower(hub_dir, functools.partial(_check_settings, engine), doorkeeper.ask)

    def on_files(files, *, config, **_):
        return _copy_mark(_keep_theme(_leave_foreign_files_out(engine, files, config), config))

    def on_pre_build(config, **_):
        theme = config["theme"]
        message = {name: config[name] for name in ("docs_dir", "site_dir", "extra", "extra_css", "extra_javascript")}
        message["theme"] = {name: theme[name] for name in ("logo", "font", "palette") if name in theme}
        question = {"do": "pre_build", **_plain(message, levels=5)}
        reply = follower.write_pages(config, lambda: engine.ask(question))
        _apply(config, reply)
        guard.script = reply["script"]
        _set_search(config, reply.get("language", ""))
        if guard not in config["markdown_extensions"]:
            config["markdown_extensions"].append(guard)
        hooks = [("files", on_files), ("nav", rewriter.read_ahead), ("serve", follower.on_serve)]
        if not reply.get("language"):
            hooks.append(("nav", _search_by_letters))
        events = config["plugins"].events
        if not events["page_read_source"]:
            events["page_read_source"].append(_read_any_page)
        for event, hook in hooks:
            if hook not in events[event]:
                events[event].append(hook)

    def on_page_markdown(markdown, page, **_):
        rewritten = rewriter.rewrite(markdown, page)
        # The theme prints both raw, and for <title> it unescapes the first unless there is the second.
        page.title = _title(page, markdown)
        page.meta = {"title": page.title, "hide": _hidden_parts(page.meta.get("hide"))}
        return rewritten

    return on_pre_build, on_page_markdown
