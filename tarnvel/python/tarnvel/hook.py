"""What MkDocs loads for a hub in place of the hub's own hook file, when that says the same."""
import os

from tarnvel.site_hooks import make_hooks

on_pre_build, on_page_markdown = make_hooks(os.environ["TARNVEL_SITE_HUB"])
