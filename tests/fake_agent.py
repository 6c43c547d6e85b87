#!/usr/bin/env python3
"""Fake Claude Code. $FAKE_PLAN: one JSON step a line; $FAKE_LOG gets argv and every input line."""
import json, os, select, subprocess, sys, time
E, buf, remarks, first = os.environ, b"", [], True
log = open(E.get("FAKE_LOG", os.devnull), "a", encoding="utf-8", buffering=1)
log.write("argv " + json.dumps(sys.argv[1:]) + "\n")
if "--version" in sys.argv: print("9.9.9 (Fake Code)"); sys.exit()
sid = next((a[9:] for a in sys.argv if a.startswith("--resume=")), "fake-session")
class Interrupted(Exception): pass
def out(**r): print(json.dumps(r), flush=True)
def result(**r): out(type="result", **dict(dict(session_id=sid, queued_turn_count=len(remarks)), **r))
def take(until=None, idle=False):
    """Reads on to an answer, the end of the input, the time `until` or, when idle, a person's words."""
    global buf
    while not (idle and remarks):
        rest = until and max(0, until - time.monotonic())
        if b"\n" not in buf:
            if not select.select([0], [], [], rest)[0]: return
            more = os.read(0, 65536); buf += more
            if not more: return time.sleep(rest or 0)
            continue
        line, buf = buf.split(b"\n", 1); log.write("in %s\n" % line.decode()); m = json.loads(line)
        if m["type"] == "control_response": return m["response"]["response"]
        if m["type"] == "user": remarks.append(m["message"]["content"][0]["text"]); continue
        out(type="control_response", response=dict(subtype="success", request_id=m["request_id"],
            response=dict(models=[dict(value="default"), dict(value="fake-1[1m]")])))
        if m["request"]["subtype"] == "interrupt": remarks.clear(); raise Interrupted
def msg(role, b): out(type=role, message=dict(role=role, content=[b]), parent_tool_use_id=None, session_id=sid)
def block(start, delta, whole):
    for e in (dict(type="content_block_start", index=0, content_block=start), dict(type="content_block_delta", index=0, delta=delta),
              dict(type="content_block_stop", index=0)): out(type="stream_event", event=e, parent_tool_use_id=None, session_id=sid)
    msg("assistant", whole)
def use(name, inp):
    b = dict(type="tool_use", id="t%d" % time.monotonic_ns(), name=name, input=inp)
    block(dict(b, input={}), dict(type="input_json_delta", partial_json=json.dumps(inp)), b); return b["id"]
def done(i, text="", bad=False): msg("user", dict(type="tool_result", tool_use_id=i, content=text, is_error=bad))
def ask(name, inp):
    i = use(name, inp)
    out(type="control_request", request_id="q" + i, request=dict(subtype="can_use_tool", tool_name=name, input=inp, tool_use_id=i))
    try: a = take() or {}
    except Interrupted: out(type="control_cancel_request", request_id="q" + i); raise
    done(i, json.dumps(a), a.get("behavior") != "allow")
def turn(steps):
    out(type="system", subtype="init", session_id=sid); said = ""
    for s in steps:
        if "say" in s: said = s["say"]; block(dict(type="text", text=""), dict(type="text_delta", text=said), dict(type="text", text=said))
        if "write" in s:
            # Under Wine the plan names the file as Windows does.
            name = s["write"][2:].replace("\\", "/") if s["write"].startswith("Z:") else s["write"]
            with open(name, "w", encoding="utf-8", newline="\n") as f: f.write(s["text"])
            done(use("Write", dict(file_path=s["write"], content=s["text"])))
        if "run" in s:
            r = subprocess.run(s["run"], shell=True, capture_output=True, text=True, stdin=subprocess.DEVNULL)
            log.write("ran %d %r\n" % (r.returncode, r.stdout + r.stderr)); done(use("Bash", dict(command=s["run"])), r.stdout, r.returncode != 0)
        if "ask" in s: ask("AskUserQuestion", dict(questions=s["ask"]))
        if "permit" in s: ask(s["permit"], {})
        if "sleep" in s: take(time.monotonic() + s["sleep"])
        if "exit" in s: sys.exit(s["exit"])
    result(subtype="success", is_error=False, result=said)
if sid == E.get("FAKE_LOST"):
    result(subtype="error_during_execution", is_error=True, session_id="other", errors=["No conversation found with session ID: " + sid]); sys.exit(1)
while True:
    try:
        take(idle=True)
        if not remarks: break
        words = remarks.pop(0)
        steps = [json.loads(l) for l in open(E["FAKE_PLAN"], encoding="utf-8") if l.strip()] if first else [dict(say="heard: " + words)]
        first = False; turn(steps)
    except Interrupted: result(subtype="error_during_execution", is_error=True, errors=[])
