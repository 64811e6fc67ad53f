"""Types the cases of a .keys file with the input method's program, on the real dictionary.

    type_cases.py PROGRAM FILE

A .keys file is what `KolvaIME --headless-typing --cases` reads: a key script a line.
Its comments say more:

    #file NAME TEXT   a line of a file in the user's data folder, before the program starts
    #= {...}          what the answer to the script above must hold

In an expectation "candidates" names candidates that must stand in the window in that
order, with or without others between them; [] means that there are none. Of the text
"panel" only the beginning is named. Everything else must be equal.
"""

import json
import os
import subprocess
import sys
import tempfile

USER_FOLDER = "Library/Application Support/KolvaIME"


def read_cases(path):
    """The lines of the user's files by name, and (script, expectation) pairs."""
    files = {}
    cases = []
    with open(path, encoding="utf-8") as lines:
        for number, line in enumerate(lines, 1):
            line = line.rstrip("\n")
            if line.startswith("#file "):
                _, name, text = line.split(" ", 2)
                files[name] = files.get(name, "") + text + "\n"
            elif line.startswith("#="):
                if not cases or cases[-1][1] is not None:
                    sys.exit(f"{path}:{number}: no script stands above this expectation")
                cases[-1][1] = json.loads(line[2:])
            elif line and not line.startswith("#"):
                cases.append([line, None])
    for script, expected in cases:
        if expected is None:
            sys.exit(f"{path}: nothing is expected of {script}")
    return files, cases


def type_scripts(program, path, files):
    """The program's answers, typed with nothing but these files in the home folder."""
    with tempfile.TemporaryDirectory() as home:
        for name, text in files.items():
            target = os.path.join(home, USER_FOLDER, name)
            os.makedirs(os.path.dirname(target), exist_ok=True)
            with open(target, "w", encoding="utf-8") as file:
                file.write(text)
        run = subprocess.run(
            [program, "--headless-typing", "--cases", path],
            env=os.environ | {"KOLVA_HOME": home},
            stdout=subprocess.PIPE,
            encoding="utf-8",
        )
    return run.returncode, [json.loads(line) for line in run.stdout.splitlines()]


def fits(key, expected, actual):
    if key == "panel" and expected and actual:
        return actual.startswith(expected)
    if key == "candidates" and expected and actual:
        rest = iter(actual)
        return all(text in rest for text in expected)
    return actual == expected


def main():
    program, path = sys.argv[1:]
    files, cases = read_cases(path)
    status, answers = type_scripts(program, path, files)
    failed = 0
    for (script, expected), answer in zip(cases, answers):
        wrong = {key: answer.get(key) for key, value in expected.items() if not fits(key, value, answer.get(key))}
        if wrong:
            failed += 1
            print(f"{script}\n  expected {json.dumps(expected, ensure_ascii=False)}")
            print(f"  answered {json.dumps(wrong, ensure_ascii=False)}")
    print(f"{os.path.basename(path)}: {len(answers) - failed} of {len(cases)} cases are right")
    if status != 0:
        print(f"The program ended with status {status}.")
    sys.exit(failed > 0 or len(answers) != len(cases) or status != 0)


main()
