#!/usr/bin/python3
"""What the dashboard site costs.

    bench/site_bench.py BUILD-FOLDER

`build` with nothing changed beside `grep -rc` over the same files, and the share of our hooks in a run of MkDocs.
"""
import collections
import logging
import os
import subprocess
import sys
import tempfile
import time
from pathlib import Path
from unittest import mock

BUILD = Path(sys.argv[1]).resolve()
PROGRAM = BUILD / "bin/tarnvel"


def run(*argv):
    start = time.perf_counter()
    # Into /dev/null, grep would stop reading a file at its first match.
    subprocess.run(argv, check=True, stdout=subprocess.PIPE)
    return time.perf_counter() - start


def make_hub(place, cards):
    """A made hub with the site settings and the pack of a new one."""
    (place / "answers.yml").write_text("id: bench\nname: Bench\nhub_name: hub\n")
    run(PROGRAM, "hub", "create", place / "answers.yml", "--in", place)
    run(BUILD / "bench/make_hub", place / "hub", "--cards", str(cards))
    with open(place / "hub/tarnvel.yml", "a") as settings:
        settings.write("pack: software@1\n")
    return place / "hub"


def unchanged_build(hub):
    def times():
        return {file: file.stat().st_mtime_ns for file in hub.rglob("*")}

    run(PROGRAM, "--hub", hub, "build")
    before = times()
    ours = min(run(PROGRAM, "--hub", hub, "build") for _ in range(15))
    grep = min(run("grep", "-rc", "status", hub / "cards") for _ in range(15))
    written = len(times().items() - before.items())
    print(f"build {ours * 1000:.0f} ms, grep -rc {grep * 1000:.0f} ms: {ours / grep:.1f} times; {written} files written")


def share_of_hooks(hub):
    sys.dont_write_bytecode = True
    sys.path.insert(0, str(Path(__file__).resolve().parents[1] / "tarnvel/python"))
    os.environ.update(TARNVEL_ENGINE=str(PROGRAM), TARNVEL_SITE_SKIN="shell")
    logging.disable(logging.WARNING)
    from mkdocs.commands.build import build
    from mkdocs.config import load_config
    from mkdocs.structure.pages import Page
    from tarnvel import guard, site_hooks

    # On a busy machine the clock mostly tells how long the two processes waited for their turns.
    clocks = {"by the clock": time.perf_counter, "processor time": time.process_time}
    spent = collections.Counter()

    def timed(who, function):
        def call(*args, **named):
            starts = {name: clock() for name, clock in clocks.items()}
            result = function(*args, **named)
            spent.update({(who, name): clock() - starts[name] for name, clock in clocks.items()})
            return result

        return call

    with mock.patch.object(site_hooks.atexit, "register") as at_exit:
        config = load_config(str(hub / "mkdocs.yml"))
    for name in ("pre_build", "page_markdown"):
        events = config["plugins"].events[name]
        events[-1] = timed("hooks", events[-1])
    guard.Guard.finish = timed("hooks", guard.Guard.finish)
    site_hooks._Rewriter.read_ahead = timed("hooks", site_hooks._Rewriter.read_ahead)
    Page.read_source = timed("reading", Page.read_source)  # MkDocs' own work, which `read_ahead` has it do earlier
    earlier_children = sum(os.times()[2:4])
    timed("all", build)(config)
    for call in at_exit.call_args_list:
        call.args[0]()  # ends the engine, whose time counts only then
    engine = {"by the clock": 0, "processor time": sum(os.times()[2:4]) - earlier_children}
    print()
    for name in clocks:
        hooks = spent["hooks", name] - spent["reading", name]
        ours, theirs = hooks + engine[name], spent["all", name] - hooks
        print(f"  {name}: our hooks {ours:.2f} s, MkDocs {theirs:.1f} s: {ours / theirs:.1%}")


for cards, measure in ((10_000, unchanged_build), (1_000, share_of_hooks)):
    with tempfile.TemporaryDirectory() as folder:
        os.environ["TARNVEL_REGISTRY_DIR"] = os.path.join(folder, "registry")
        print(f"{cards} cards: ", end="", flush=True)
        measure(make_hub(Path(folder), cards))
