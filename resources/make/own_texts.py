"""Our own texts, for what free texts lack. Only how often words stand together is used.

In a line of groups, {我 你}{去 来}, each word goes with each.
"""

import itertools
import pathlib
import re

FILES = {
    "alike.txt": "talk",
    "chats.txt": "talk",
    "daily.txt": "talk",
    "everyday.txt": "talk",
    "messages.txt": "talk",
    "neighbours.txt": "phrase",
    "office.txt": "report",
    "reports.txt": "report",
    "scenes.txt": "tale",
    "sounds.txt": "talk",
    "stories.txt": "tale",
    "tales.txt": "tale",
    "talk.txt": "talk",
    "work.txt": "report",
}
# How much one use counts.
KINDS = {"talk": 15, "tale": 10, "report": 8, "phrase": 5, "pattern": 2}
WORDS = pathlib.Path(__file__).parent.parent / "words"


def texts():
    """(kind, text) of each line."""
    for name, kind in FILES.items():
        for line in (WORDS / name).read_text(encoding="utf-8").splitlines():
            groups = re.findall(r"{(.*?)}", line)
            for parts in itertools.product(*(group.split() for group in groups)) if groups else ():
                yield "pattern", "".join(parts)
            if not groups:
                yield kind, line
