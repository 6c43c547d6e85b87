"""Cards are written by agents and read in the manager's browser: no page may run their script or load anything
from the internet.

Nothing is handed on as it came. Every tag is written anew from the lists below, and every other "<" becomes
text; so a browser cannot read the result in another way than we did.
"""
import functools
import html
import json
import re

from markdown.extensions import Extension

_VOID = frozenset("br col hr img input wbr".split())
_END_OPTIONAL = frozenset("dd dt li p td th tr".split())
_TAGS = _VOID | _END_OPTIONAL | frozenset(
    """a abbr b blockquote button canvas caption cite code colgroup del details div dl em figcaption figure
    h1 h2 h3 h4 h5 h6 i ins kbd label mark ol pre q s samp small span strong sub summary sup table tbody textarea
    tfoot thead u ul var""".split()
)
_HARMLESS = frozenset(
    """align alt checked colspan cols dir disabled height lang open placeholder reversed role rows rowspan scope
    span start title type value width""".split()
)

_TOKEN = re.compile(
    r"""(<(?: !--.*?-->
            | script(?:\s[^<>]*)?> [^<]* </script>
            | /?[a-zA-Z] [^<>"']* (?:(?:"[^"]*"|'[^']*') [^<>"']*)* >
          )?)""",
    re.S | re.X,
)
_TAG = re.compile(r"<(/?)([a-zA-Z0-9]+)(\s.*|/?)>", re.S)
_ATTRIBUTE = re.compile(r"""([^\s"'=/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|(\S*)))?""")
# The theme takes orders from `data-md-…`, and fills the clipboard from `data-clipboard-…`.
_DATA_NAME = re.compile(r"(data-(?!md-(?:component|color|state|source)|clipboard-)|aria-)[a-z0-9_-]+")
_ISLAND = re.compile(r'<script type="application/json" id="(?!__)[\w-]+">(\{[^<]*\})</script>')
# MkDocs has turned every link to a page of the site into one to its HTML.
_UNKNOWN_PAGE = re.compile(r"[^:?#]*\.md(?:[?#]|$)")
_IGNORED_IN_ADDRESS = re.compile(r"[\x00-\x20]")
_SCHEME = re.compile(r"([^/?#:]*):")
# In its place in the text an element covers nothing else.
_HARMFUL_STYLE = re.compile(
    r"""url\( | image-set | \\ | /\*
      | position (?!:relative;) | inset | z-index | (?:^|[;\s]) (?:top|left|right|bottom) \s*:
      | margin [^;]* -[\d.] | calc | (?<!text-)transform | translate | scale | zoom | offset""",
    re.I | re.X,
)
# The theme's own may lie above everything.
_THEME_CLASS = re.compile(r"mermaid$|md-(?!button)")


def escape_once(text):
    """Fit for text and for attributes, whether it was escaped before or not."""
    return html.escape(html.unescape(text))


def _address_ok(address, schemes):
    # Browsers pass over blanks and control characters, and take a backslash for a slash.
    bare = _IGNORED_IN_ADDRESS.sub("", address).replace("\\", "/").lower()
    scheme = _SCHEME.match(bare)
    return scheme[1] in schemes if scheme else not bare.startswith("//")


def _attribute_ok(name, value):
    if name == "href":
        return _address_ok(value, ("http", "https", "mailto")) and not _UNKNOWN_PAGE.match(value)
    if name == "src":
        return _address_ok(value, ())
    if name == "style":
        return not _HARMFUL_STYLE.search(value)
    if name == "id":  # The theme reads its settings from `__config`.
        return not value.startswith("__")
    if name == "class":  # For a diagram, too, the theme fetches a library.
        return not any(map(_THEME_CLASS.match, value.lower().split()))
    return name in _HARMLESS or _DATA_NAME.fullmatch(name)


@functools.lru_cache(maxsize=4096)
def _read_tag(token):
    """Its name, and of a start tag its new text and that of its end; None for what may not stay."""
    tag = _TAG.fullmatch(token)
    name = tag and tag[2].lower()
    if name not in _TAGS:
        return None
    if tag[1]:
        return name, None, None
    kept = ""
    for attribute, *spellings in _ATTRIBUTE.findall(tag[3]):
        attribute, value = attribute.lower(), html.unescape("".join(spellings))
        if _attribute_ok(attribute, value):
            kept += f' {attribute}="{html.escape(value)}"'
    # A click on a link without an address stops the theme's scripts.
    element = "span" if name == "a" and ' href="' not in kept else name
    return name, f"<{element}{kept}>", f"</{element}>"


def _is_island(token):
    island = _ISLAND.fullmatch(token)
    try:
        return bool(island) and isinstance(json.loads(island[1]), dict)
    except (ValueError, RecursionError):
        return False


def _as_text(token):
    return token.replace("<", "&lt;").replace(">", "&gt;")


def clean(page, script):
    """The page's HTML without what could run or load anything, but with `script`, a whole element.

    A tag without its partner is shown as text too: who writes "a <textarea> for the note" means the word, and
    the element would swallow the rest of the page.
    """
    parts = _TOKEN.split(page)
    unclosed = []  # of each start tag its name, its place, its new text and that of its end
    for place in range(1, len(parts), 2):
        token = parts[place]
        tag = _read_tag(token)
        if tag is None:
            if token != script and not _is_island(token):
                parts[place] = "" if token.startswith("<!--") else _as_text(token)
            continue
        name, start, end = tag
        if name in _VOID:
            parts[place] = start or ""
        elif start:
            unclosed.append((name, place, start, end))
        elif (unclosed and unclosed[-1][0] == name) or _give_up_inside(name, unclosed, parts):
            _, start_place, start, end = unclosed.pop()
            parts[start_place], parts[place] = start, end
        else:
            parts[place] = _as_text(token)
    for _, place, _, _ in unclosed:
        parts[place] = _as_text(parts[place])
    return "".join(parts)


def _give_up_inside(name, unclosed, parts):
    """Settles the start tags that came after the last one of that name; False when there is no such one."""
    if all(name != open_name for open_name, *_ in unclosed):
        return False
    while unclosed[-1][0] != name:
        inner, place, start, _ = unclosed.pop()
        parts[place] = start if inner in _END_OPTIONAL else _as_text(parts[place])
    return True


def _escape_headings(tokens):
    for token in tokens:
        token["name"], token["id"] = escape_once(token["name"]), escape_once(token["id"])
        _escape_headings(token["children"])


class Guard(Extension):
    """The Markdown extension that cleans every page."""

    script = None  # the one script element that may stay

    def extendMarkdown(self, md):
        # Not as a postprocessor: those also run over the table of contents, whose HTML MkDocs throws away.
        md.convert = functools.partial(self._convert, md, md.convert)

    def _convert(self, md, convert, source):
        try:
            return self.finish(md, convert(source))
        except (ValueError, RecursionError) as error:
            # A link to "http://[host", or lists in lists without end: one card would stop the whole build.
            md.toc_tokens = []
            reason = html.escape(str(error))
            return f"<p>⚠ This page is shown as it is written — {reason}</p>\n<pre>{html.escape(source)}</pre>"

    def finish(self, md, page):
        # The theme puts the table of contents into attributes.
        _escape_headings(getattr(md, "toc_tokens", ()))
        return clean(page, self.script)
