"""What `mkdocs serve` lacks for people who leave the site open all day, and for whoever started it for them."""
import contextlib
import datetime
import os
import string
import sys
import threading
import time
from _thread import interrupt_main

from mkdocs import livereload
from mkdocs.exceptions import Abort, PluginError

from .door import Door

# A machine may sleep over midnight, so nobody waits for the hour itself.
_GLANCE_SECONDS = 5
# Somebody may never stop writing. Then the next build comes anyway.
_MOST_TRIES = 5


def end_with_input():
    """Whoever started us holds our standard input open: MkDocs cleans up and ends when they do, however."""

    def wait():
        with contextlib.suppress(OSError, ValueError):
            while sys.stdin.buffer.read(1):
                pass
        interrupt_main()

    threading.Thread(target=wait, name="starter", daemon=True).start()


def _ask_before_reload():
    """Lets a page put its reload off: while one loads, the letters that somebody types are lost."""
    ask = "dispatchEvent(new Event('newversion', {cancelable: true})) && location.reload()"
    with contextlib.suppress(AttributeError):  # Another release of MkDocs just reloads.
        script = livereload._SCRIPT_TEMPLATE.template
        if ask not in script:
            livereload._SCRIPT_TEMPLATE = string.Template(script.replace("location.reload()", ask))


def _files_below(folder):
    for parent, _, names in os.walk(folder, followlinks=True):
        for name in names:
            yield os.path.join(parent, name)


class Follower:
    """Lets a served site follow its sources, with one build for a change, as long as somebody looks."""

    def __init__(self, hub_dir, check_settings, ask_engine):
        self._settings = [os.path.join(hub_dir, name) for name in ("tarnvel.yml", "mkdocs.yml")]
        self._check_settings = check_settings
        self._ask_engine = ask_engine
        self._day = None
        self._write = None
        self._built_from = None

    def write_pages(self, config, write):
        """Calls `write`, which writes the generated pages, until no source changes meanwhile; its last result."""
        self._day = datetime.date.today()
        self._write = write
        for _ in range(_MOST_TRIES):
            self._built_from = self._state(config)
            result = write()
            if self._state(config) == self._built_from:
                break
        return result

    def on_serve(self, server, *, config, builder):
        door = Door(server, self._ask_engine)

        def build_again():
            if self._state(config) != self._built_from:
                door.wait_for_visitor()
                try:
                    self._check_settings(config)
                    return builder()
                except (Exception, Abort) as error:  # The change that mends it has to find us here.
                    # Before it aborts, MkDocs tells why.
                    reason = "" if isinstance(error, Abort) else f" — {type(error).__name__}: {error}"
                    print(f"⚠ the site stays as it was until the next change{reason}", flush=True)
                    self._built_from = None
            # To the pages that are open this is no new version.
            server._wanted_epoch = server._visible_epoch

        _ask_before_reload()
        for source in (config["docs_dir"], config["config_file_path"]):
            server.unwatch(source)
        server.builder = build_again
        for source in (config["docs_dir"], *self._settings):
            server.watch(source)
        build_again()  # with what has changed since the first build began
        threading.Thread(target=self._follow_days, name="days", daemon=True).start()
        return server

    def _follow_days(self):
        """Forecasts depend on the day. Pages that have changed are found like any other change."""
        while True:
            time.sleep(_GLANCE_SECONDS)
            if datetime.date.today() != self._day:
                self._day = datetime.date.today()
                with contextlib.suppress(PluginError):  # The next build will say it.
                    self._write()

    def _state(self, config):
        """Differs whenever one of the site's sources has changed."""
        state = {}
        for file in (*self._settings, *_files_below(config["docs_dir"])):
            with contextlib.suppress(OSError):
                status = os.stat(file)
                state[os.path.abspath(file)] = status.st_mtime_ns, status.st_size
        return state
