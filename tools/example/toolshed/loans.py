"""Who has which tool, and until when."""

from datetime import timedelta

LOAN = timedelta(days=7)
MOST_TOOLS = 3


class Refused(Exception):
    """Why a tool stays here, in a sentence for the member."""


def hand_out(db, tool, member, today):
    """Lends the tool for a week; the day on which it is due."""
    if db.execute("SELECT 1 FROM loan WHERE tool = ? AND returned IS NULL", [tool]).fetchone():
        raise Refused("This tool is out.")
    if db.execute("SELECT 1 FROM loan WHERE tool = ? AND broken != ''", [tool]).fetchone():
        raise Refused("This tool waits for a repair.")
    due_days = [day for (day,) in db.execute(
        "SELECT due FROM loan WHERE member = ? AND returned IS NULL", [member])]
    if any(day < today.isoformat() for day in due_days):
        raise Refused("Please bring back first what is late.")
    if len(due_days) >= MOST_TOOLS:
        raise Refused(f"Nobody takes home more than {MOST_TOOLS} tools at a time.")

    due = today + LOAN
    with db:
        db.execute("INSERT INTO loan (tool, member, out, due) VALUES (?, ?, ?, ?)",
                   [tool, member, today.isoformat(), due.isoformat()])
    return due


def take_back(db, tool, today, broken=""):
    """Ends the tool's loan. What is broken keeps it from being lent until it is `mended`."""
    with db:
        db.execute("UPDATE loan SET returned = ?, broken = ? WHERE tool = ? AND returned IS NULL",
                   [today.isoformat(), broken, tool])


def mended(db, tool):
    with db:
        db.execute("UPDATE loan SET broken = '' WHERE tool = ?", [tool])
