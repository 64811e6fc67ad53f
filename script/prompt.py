"""Reads what a person types, line by line, and shows the text and the candidates."""

import json
import subprocess
import sys


def answer(program, line):
    """What the text field and the candidate window show once the line is typed."""
    run = subprocess.run([program, "--headless-typing"], input=line + "\n", text=True, stdout=subprocess.PIPE)
    if not run.stdout:
        return "the engine did not answer"
    case = json.loads(run.stdout.splitlines()[0])
    if "error" in case:
        return case["error"]
    shown = [case["text"]] if case["text"] else []
    shown += [f"{i} {text}" for i, text in enumerate(case["candidates"], 1)]
    return "  ".join(shown)


def main():
    program = sys.argv[1]
    sys.stdin.reconfigure(errors="replace")
    if sys.stdin.isatty():
        print("Type pinyin, end with a space for the first candidate or a digit for another: nihao␣")
        print("Ctrl+D ends.")
    while True:
        try:
            line = input("> " if sys.stdin.isatty() else "")
        except (EOFError, KeyboardInterrupt):
            return
        if line and not line.startswith("#"):
            print(answer(program, line), flush=True)


main()
