"""Free Chinese texts. Only how often words and pairs of words stand in them is used.

The manual of Debian (debian-reference-zh-cn), the messages of git and the demo of renpy
are never counted: they are there to measure with.
"""

import gettext
import html
import pathlib
import re
import sys

import packages

sys.path.append(str(pathlib.Path(__file__).parent.parent / "make"))
import own_texts

# How much one use counts.
KINDS = own_texts.KINDS | {
    "story": 1,
    "essay": 0.5,
    "manual": 0.4,
}

STORIES = {"cataclysm-dda-data": "0.F-3-9", "wesnoth-1.16-data": "1:1.16.9-1"}
MESSAGES = {
    "audacity-data": "3.2.4+dfsg-1",
    "blender-data": "3.4.1+dfsg-2",
    "digikam-data": "4:7.9.0-1",
    "evolution-common": "3.46.4-2+deb12u1",
    "gimp-data": "2.10.34-1+deb12u10",
    "gnucash-common": "1:4.13-1",
    "gramps": "5.1.5-1",
    "inkscape": "1.2.2-2+deb12u1",
    "kdenlive-data": "22.12.3-2+deb12u2",
    "krita-l10n": "1:5.1.5+dfsg-2+deb12u1",
    "libreoffice-l10n-zh-cn": "4:7.4.7-1+deb12u14",
}
MANUALS = {
    ("debian-faq-zh-cn", "11.1"): "**/*.html",
    ("debian-handbook", "11.20220922"): "**/zh-CN/*.html",
    ("gnome-user-docs", "43.0-2"): "**/zh_CN/**/*.page",
    ("installation-guide-amd64", "20230508+deb12u1"): "**/zh*/*.html",
    ("libreoffice-help-zh-cn", "4:7.4.7-1+deb12u14"): "**/*.html",
    ("maint-guide-zh-cn", "1.2.53"): "**/*.html",
}
# Marks inside a sentence; every other tag ends one.
_INLINE = (
    "em|b|i|a|span|code|gui|guiseq|key|strong|app|emphasis|var|ahelp|literal|link|tt"
    "|switch|switchinline|caseinline|defaultinline"
)


def _messages(name, version):
    for path in sorted(packages.debian(name, version).rglob("zh_CN/LC_MESSAGES/*.mo")):
        with path.open("rb") as file:
            catalog = gettext.GNUTranslations(file)._catalog
        for original, text in catalog.items():
            if original:
                # The letter that a menu entry underlines.
                yield re.sub(r"[_&]\(?[A-Za-z]\)?", "", text) if len(text) < 40 else text


def _pages(name, version, pattern):
    for path in sorted(packages.debian(name, version).glob(pattern)):
        page = path.read_text(encoding="utf-8", errors="ignore")
        page = re.sub(r"(?s)<(script|style|pre).*?</\1>", " ", page)
        page = re.sub(rf"</?(?:{_INLINE})\b[^>]*>", "", page)
        yield html.unescape(re.sub(r"\s+", " ", re.sub(r"<[^>]*>", "\n", page)))


def _notes(name, version):
    for path in sorted(packages.npm(name, version).rglob("*.md")):
        yield re.sub(r"[*`]", "", path.read_text(encoding="utf-8", errors="ignore"))


def _fortunes():
    """The modern prose among the sayings and poems."""
    folder = packages.debian("fortunes-zh", "2.98") / "usr/share/games/fortunes"
    sayings = (folder / "chinese.u8").read_text(encoding="utf-8", errors="ignore")
    for saying in re.sub(r"\x1b\[[0-9;]*m", "", sayings).split("\n%\n"):
        if len(saying) > 150 and re.search("[的了]", saying) and "》" not in saying[-40:]:
            yield re.sub("(?<=[一-鿿，。])\n(?=[一-鿿])", "", saying)


def _texts():
    yield from own_texts.texts()
    for name, version in STORIES.items():
        for text in _messages(name, version):
            yield "story", text
    for text in (
        *_fortunes(),
        *_messages("freeciv-data", "3.0.6-1+deb12u1"),
        *_notes("novel-writer-cn", "0.20.0"),
    ):
        yield "essay", text
    for name, version in MESSAGES.items():
        for text in _messages(name, version):
            yield "manual", text
    for (name, version), pattern in MANUALS.items():
        for text in _pages(name, version, pattern):
            yield "manual", text
    for text in _notes("openclaw-cn", "2026.1.31"):
        yield "manual", text


def clauses():
    """(kind, run of Chinese characters), in a fixed order, with repetitions."""
    for kind, text in _texts():
        for run in re.findall("[一-鿿]+", text):
            yield kind, run
