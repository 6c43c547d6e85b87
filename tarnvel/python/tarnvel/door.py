"""Who may look at a served site: this user of the machine, on the site's own pages, as it is on the board."""
import time

from mkdocs.exceptions import PluginError

_OWN_NAMES = "127.0.0.1", "localhost"
# An open page asks for news all the time, at least once a minute.
_LOOKING_SECONDS = 70
_PAUSE_SECONDS = 0.25


class Door:
    """Stands before a server of MkDocs, and knows whether somebody looks at its pages."""

    def __init__(self, server, ask_engine):
        self._ask_engine = ask_engine
        self._port = server.server_port
        self._last_visit = time.monotonic()
        self._answer = server.get_app()
        self._finish = server.finish_request
        # Who serves other machines has chosen to.
        self._private = server.server_address[0] == "127.0.0.1"
        server.finish_request = self._take_request
        server.set_app(self._answer_visitor)

    def wait_for_visitor(self):
        """Returns at once while a page is open."""
        while time.monotonic() - self._last_visit > _LOOKING_SECONDS:
            time.sleep(_PAUSE_SECONDS)

    def _take_request(self, request, client):
        if not self._private or self._is_own_user(request, client):
            self._finish(request, client)

    def _is_own_user(self, request, client):
        try:
            reply = self._ask_engine({"do": "visitor", "from": client[1], "to": self._port})
            # Who resets the connection to hide has no address any more.
            return not reply["foreign"] and request.getpeername()[0] == "127.0.0.1"
        except (OSError, PluginError):
            return False

    def _answer_visitor(self, environ, start_response):
        if self._private and not _is_own_page(environ, self._port):
            start_response("403 Forbidden", [("Content-Type", "text/plain")])
            return [b"The site answers at 127.0.0.1 and localhost, and to its own pages only."]
        self._last_visit = time.monotonic()
        return self._answer(environ, start_response)


def _is_own_page(environ, port):
    # Foreign names can be made to point at this machine.
    host = environ.get("HTTP_HOST", "").lower()
    if host not in [f"{name}:{port}" for name in _OWN_NAMES]:
        return False
    # Links to the site may stand anywhere.
    is_link = environ.get("HTTP_SEC_FETCH_MODE") == "navigate"
    return is_link or environ.get("HTTP_SEC_FETCH_SITE", "none") in ("same-origin", "none")
