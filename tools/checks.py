#!/usr/bin/env python3
"""Checks of the tree that no compiler makes: private-headers, floors, errors, flags, exports and examples."""
import argparse
import re
import subprocess
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
SOURCES = ROOT / "src"


def private_headers():
    """A header that ends in Priv.h serves only the sources of its own folder."""
    for source in sorted(SOURCES.rglob("*.[ch]*")):
        own = source.relative_to(SOURCES).parent
        for number, line in enumerate(source.read_text(errors="replace").splitlines(), 1):
            included = re.match(r'\s*#\s*include\s*"([^"]+Priv\.h)"', line)
            if included and Path(included[1]).parent != own:
                yield f"{source.relative_to(ROOT)}:{number}: includes the private header {included[1]}"


def ways_up(floor):
    """What lies above is declared in Above.h: other headers have no function that only higher floors define."""
    function = r"^(?!static|inline)\w[^;{}()=\n]*?\b(\w+)\((?:[^;{}]|\{\})*\)"
    defined = {}  # the lowest floor with a function of that name
    for source in SOURCES.rglob("*.cpp"):
        own = floor.get(source.relative_to(SOURCES).parts[0], 0)
        for name in re.findall(function + r"(?: const)? \{", source.read_text(errors="replace"), re.M):
            defined[name] = min(own, defined.get(name, own))
    for header in sorted(SOURCES.rglob("*.h")):
        own = floor.get(header.relative_to(SOURCES).parts[0], 9)
        for name in re.findall(function + ";", header.read_text(errors="replace"), re.M):
            if defined.get(name, 0) > own and header.name != "Above.h":
                yield f"{header.relative_to(ROOT)}: {name} is defined on a higher floor; declare it there, or in Above.h"


def floors():
    """A source includes headers of its own floor and of lower ones: src/README.md has the folders from the ground up."""
    floor, level = {}, 0
    for name, folder in re.findall(r"^\| *(\w*) *\| `(\w+)`", (SOURCES / "README.md").read_text(), re.M):
        level += name != ""
        floor[folder] = level
    yield from ways_up(floor)
    for source in sorted(SOURCES.rglob("*.[ch]*")):
        own = source.relative_to(SOURCES).parts[0]
        if own not in floor:
            yield f"{source.relative_to(ROOT)}: src/README.md has no line for its folder"
        for other in re.findall(r'^\s*#\s*include\s*"(\w+)/', source.read_text(errors="replace"), re.M):
            if floor.get(other, 0) > floor.get(own, 9):
                yield f"{source.relative_to(ROOT)}: {other} lies above {own}; declare what it needs in {own}/Above.h"


def error_codes():
    """The names of the error codes, which stand in two headers alone, and their numbers."""
    for header in ["MgTypes.h", "Errors.h"]:
        text = (ROOT / "include/qxrt" / header).read_text()
        yield from re.findall(r"^ +(kErr\w+) = (-?\d+)", text, re.M)


def errors():
    """An error code has one name, and a text for people."""
    file = "resource/errors/English/Qarnix-errors.txt"
    told = set(re.findall(r'<zderror code="(-?\d+)"', (ROOT / file).read_text()))
    names = {}
    for name, code in error_codes():
        if code in names:
            yield f"include/qxrt: {name} is {code}, which has the name {names[code]}"
        if code not in told | {"0"}:
            yield f"include/qxrt: {name}, {code}, has no text in {file}"
        names[code] = name
    for source in sorted([*SOURCES.rglob("*.[ch]*"), *(ROOT / "include").rglob("*.h")]):
        text = re.sub(r"//[^\n]*", "", source.read_text(errors="replace"))
        constants = re.findall(r"\benum \w* *: MgErr \{(.*?)\}|\bconstexpr MgErr (.*?);", text, re.S)
        found = re.findall(r"(\w+) = (-?\d+|kErr\w+)", " ".join(map("".join, constants)))
        found += re.findall(r"\b(kErr[A-Z]\w*) = (-?\d+)", text) if SOURCES in source.parents else []
        for name, code in dict.fromkeys(found):
            known = names.get(code, code if code.startswith("k") else "a name there")
            yield f"{source.relative_to(ROOT)}: {name}: error codes stand in qxrt/Errors.h; {code} needs {known}"


def flags():
    """A flag of VIs has one name, in src/vi/VIFlags.h."""
    names = {}
    for source in [SOURCES / "vi/VIFlags.h", *sorted(SOURCES.rglob("*.[ch]*"))]:
        for constants in re.findall(r"\bVIFlags\d? ([^;()]*=\s*MakeVIFlags[^;]*);", source.read_text(errors="replace")):
            for name, flag in re.findall(r"(\w+)\s*=\s*(MakeVIFlags\d?\(\w+\))(?=,|$)", constants):
                if names.setdefault(flag, name) != name or source.name != "VIFlags.h":
                    yield f"{source.relative_to(ROOT)}: {name}: src/vi/VIFlags.h has the flag as {names[flag]}"


def declared_functions():
    """The names that the headers for hosts declare with QX_EXPORT."""
    for header in sorted((ROOT / "include/qxrt").glob("*.h")):
        text = re.sub(r"/\*.*?\*/|//[^\n]*|^\s*#(?:\\\n|[^\n])*", " ", header.read_text(), flags=re.S | re.M)
        for declaration in re.findall(r"\bQX_EXPORT\b([^;{]*)", text):
            name = re.search(r"(\w+)\s*(?:\(|\[|$)", declaration.strip())
            yield header.name, name[1]


def exported_symbols():
    listing = subprocess.run(["nm", "-D", "--defined-only", "--with-symbol-versions", ROOT / "build/release/libqxrt.so"],
                             check=True, capture_output=True, text=True).stdout
    return dict(re.findall(r"^\S+ \S (\w+)@@?(\S+)$", listing, re.M))


def listed_versions():
    """The functions that stand by name in the version script, with their version."""
    script = re.sub(r"#.*", "", (ROOT / "cmake/exports.map").read_text())
    for version, body in re.findall(r"(\S+)\s*\{(.*?)\}", script, re.S):
        listed = re.search(r"global:(.*?)(?:local:|$)", body, re.S)[1]
        for name in re.findall(r"\w+", listed):
            yield name, version


def exports():
    symbols = exported_symbols()
    if not symbols:
        yield "the library exports nothing"
    for header, name in declared_functions():
        if name not in symbols:
            yield f"include/qxrt/{header}: {name} is declared but not exported"
    for name, version in listed_versions():
        if symbols.get(name) != version:
            yield f"cmake/exports.map: {name} should have version {version}, but has {symbols.get(name, 'none')}"
    for name in symbols:
        if name.startswith("_Z"):
            yield f"{name} is exported without C linkage"


# What the examples of headers don't declare: their caller has it.
EXAMPLES_START = """#include <stdio.h>
#include <string.h>
#include "qxrt/Execution.h"
#include "qxrt/Paths.h"
#include "qxrt/Variant.h"
extern Path path;
extern LStrHandle text;
extern uint32_t refnum;
extern DSHeader* program;
extern DSTM* types;
"""


def example(header):
    """The code in the first comment of a header, which is indented: its functions, and what is no function as one."""
    functions, statements, into = [], [], None
    for number, line in enumerate(header.read_text().split("*/")[0].splitlines(), 1):
        code = re.match(r" \*     (.*)", line)
        if not code:
            continue
        begins = re.match(r"(?!if|for|while|switch|else|return)\w[\w ]*[ *]+\w+\(.*\) \{", code[1])
        outside = code[1].startswith("#") or begins
        (into or (functions if outside else statements)).extend([f'#line {number} "{header}"', code[1]])
        if begins and not re.search(r"\}( //.*)?$", code[1]):
            into = functions
        elif code[1] == "}":
            into = None
    if statements:
        functions += [f"void Example{header.stem}(void) {{", *statements, "}"]
    return functions


def examples():
    """Each header for hosts begins with an example that compiles."""
    source = EXAMPLES_START
    for header in sorted((ROOT / "include/qxrt").glob("*.h")):
        code = example(header)
        if not code:
            yield f"include/qxrt/{header.name} has no example"
        only_cxx = header.name == "HostWindows.h"  # an interface of classes
        condition = "#ifdef __cplusplus" if only_cxx else "#if 1"
        source += "\n".join([f'#include "qxrt/{header.name}"', condition, *code, "#endif", ""])
    for language in ["c11", "c++20"]:
        command = ["cc", f"-std={language}", "-x", language[:-2], "-fsyntax-only", "-Wall", "-Wno-unused"]
        compiled = subprocess.run([*command, f"-I{ROOT}/include", "-"], input=source, capture_output=True, text=True)
        yield from compiled.stderr.splitlines()


def main():
    checks = {"private-headers": private_headers, "floors": floors, "errors": errors, "flags": flags,
              "exports": exports, "examples": examples}
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("check", nargs="?", choices=checks, help="without it, all; exports needs the release build")
    wanted = parser.parse_args().check
    found = [line for name in ([wanted] if wanted else checks) for line in checks[name]()]
    print("\n".join(found))
    return 1 if found else 0


if __name__ == "__main__":
    sys.exit(main())
