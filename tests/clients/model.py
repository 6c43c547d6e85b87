"""Plays the models behind the agent programs: these are real, and what their models say stands in the test."""

import json
import re
import threading
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer


class Model(ThreadingHTTPServer):
    """A request gets the next of the `steps`: words that end the turn, a call (tool, arguments), or the status with
    which the service refuses. The requests of a helper, whose task begins with "Help", take theirs from `helps`."""

    daemon_threads = True

    def __init__(self, answers):
        super().__init__(("127.0.0.1", 0), answers)
        self.lock = threading.Lock()
        self.steps, self.helps, self.count = [], [], 0
        self.messages = []
        self.url = f"http://127.0.0.1:{self.server_port}"
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def next_step(self, is_help=False):
        with self.lock:
            self.count += 1
            steps = self.helps if is_help else self.steps
            return steps.pop(0) if steps else "Done."

    def failed(self):
        """The commands of the conversation that the program refused, or that failed."""
        blocks = [block for message in self.messages for block in message["content"] if isinstance(block, dict)]
        commands = {block["id"]: block["input"].get("command") for block in blocks if block["type"] == "tool_use"}
        return [commands[block["tool_use_id"]] for block in blocks if block.get("is_error")]

    def handle_error(self, request, client_address):
        """A program that ends does not wait for its answers."""


class Answers(BaseHTTPRequestHandler):
    def log_message(self, *_):
        pass

    def do_HEAD(self):
        self.reply({})

    def do_GET(self):
        self.reply({}, 404)

    def do_POST(self):
        request = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
        if not re.search(r"/(messages|responses)(\?|$)", self.path):
            return self.reply({})
        step = self.step_for(request)
        if isinstance(step, int):
            return self.reply({"error": {"type": "refused", "message": "Refused"}}, step)
        self.send_response(200)
        self.send_header("Content-Type", "text/event-stream")
        self.end_headers()
        self.speak(step, f"{self.server.count}")

    def reply(self, body, status=200):
        self.send_response(status)
        self.send_header("Content-Type", "application/json")
        self.end_headers()
        if self.command != "HEAD":
            self.wfile.write(json.dumps(body).encode())

    def event(self, kind, **fields):
        self.wfile.write(f"event: {kind}\ndata: {json.dumps({'type': kind, **fields})}\n\n".encode())


class ClaudeAnswers(Answers):
    def step_for(self, request):
        if not request.get("tools"):
            return "A title"
        self.server.messages = request["messages"]
        return self.server.next_step('"Help' in json.dumps(request["messages"][0]))

    def speak(self, step, number):
        usage = {"input_tokens": 1, "output_tokens": 1}
        if isinstance(step, str):
            block, delta, reason = {"type": "text", "text": ""}, {"type": "text_delta", "text": step}, "end_turn"
        else:
            block = {"type": "tool_use", "id": f"t{number}", "name": step[0], "input": {}}
            delta, reason = {"type": "input_json_delta", "partial_json": json.dumps(step[1])}, "tool_use"
        self.event("message_start", message={"id": f"m{number}", "type": "message", "role": "assistant",
                                             "model": "played", "content": [], "stop_reason": None, "usage": usage})
        self.event("content_block_start", index=0, content_block=block)
        self.event("content_block_delta", index=0, delta=delta)
        self.event("content_block_stop", index=0)
        self.event("message_delta", delta={"stop_reason": reason, "stop_sequence": None}, usage=usage)
        self.event("message_stop")


class CodexAnswers(Answers):
    SETTINGS = """\
model = "gpt-6.2-sol"
model_provider = "played"
check_for_update_on_startup = false
analytics = {{ enabled = false }}
# The remote lies on this machine. Of a writable /tmp its sandbox makes a repository for everybody.
sandbox_workspace_write = {{ writable_roots = ["{origin}"], exclude_slash_tmp = true }}
model_providers.played = {{ name = "played", base_url = "{url}/v1", wire_api = "responses", request_max_retries = 0 }}
"""

    def step_for(self, _):
        return self.server.next_step()

    def speak(self, step, number):
        if isinstance(step, str):
            item = {"type": "message", "role": "assistant", "content": [{"type": "output_text", "text": step}]}
        else:
            script = f"text(await tools.{step[0]}({json.dumps(step[1])}));"
            item = {"type": "custom_tool_call", "call_id": f"c{number}", "name": "exec", "input": script}
        usage = {"input_tokens": 1, "output_tokens": 1, "total_tokens": 2}
        self.event("response.created", response={"id": f"r{number}"})
        self.event("response.output_item.done", output_index=0, item={"id": f"i{number}", **item})
        self.event("response.completed", response={"id": f"r{number}", "usage": usage})
