/* Somebody makes a VI of his own and mistypes: makevi names file and line. */
#include <libgen.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Each case is one mistake: main copies the example counter to the folder own, spoils one file
   there with sed, and runs makevi on the copy. A case passes if the command fails and its output
   contains the expected message. The cases don't depend on each other, since the copy is made anew
   each time. */
static const struct {
    const char *file, *edit, *says;
} kCases[] = {
    {"panel.xml", "s/class=\"scale\"/class=\"scales\"/", "panel.xml:56: no class: \"scales\""},
    {"panel.xml", "11s/<.bounds>//", "panel.xml:11: <bounds> isn't closed"},
    {"panel.xml", "14s/partID/part/g", "panel.xml:14: no element: <part>"},
    {"panel.xml", "11s/, 205//", "panel.xml:11: no value for <bounds>"},
    {"panel.xml", "9s/1</0x1</", "panel.xml:9: no value for <objFlags>"},
    {"panel.xml", "23s/\"//g", "panel.xml:23: no value for <format>"},
    {"panel.xml", "s/<scaleDMax>100/<scaleDMax>1,5/", "panel.xml:64: no value for <scaleDMax>"},
    {"panel.xml", "s/ddoList elements=\"4\"/ddoList elements=\"3\"/", "panel.xml:4: it has 4 elements, and says 3"},
    {"panel.xml", "s/TypeID(3)/TypeID(2)/", "panel.xml:136: the type of this control is TypeID(3)"},
    {"panel.xml", "226d; s/zPlaneList elements=\"4\"/zPlaneList elements=\"3\"/",
     "panel.xml:170: uid 40 has no line in zPlaneList"},
    {"panel.xml", "226s/40/50/", "panel.xml:226: no object has uid 50"},
    {"terminals.txt", "$d", "panel.xml:170: this control has no line in terminals.txt"},
    {"terminals.txt", "$ain i32 More", "terminals.txt:6: the panel has no control for this terminal"},
    {"terminals.txt", "s/f64/f65/", "terminals.txt:3: no type: \"f65\""},
    {"panel.xml", "s/\"Count\"/\"Count %\"/", "panel.xml:31: a percent sign is written as %25"},
    {"terminals.txt", "2{h;d};4G", "terminals.txt:3: the panel's control for this line is a stdGraph"},
    {"panel.xml", "s/$/\\r/; 3s/^/<!-- the controls\\n\\n-->\\n/; 14s/partID/part/g",
     "panel.xml:17: no element: <part>"},
};

int main(int count, char** words) {
    char folder[PATH_MAX], build[PATH_MAX + 8], command[4 * PATH_MAX], said[1000];
    /* Any argument counts as a failure from the start. */
    int failures = count != 1;
    snprintf(folder, sizeof folder, "%s", words[0]);
    snprintf(build, sizeof build, "%s/../..", dirname(folder));
    for (size_t i = 0; i < sizeof kCases / sizeof *kCases; i++) {
        /* Each step runs only if the one before it succeeded. The redirection at the end brings
           makevi's errors into the pipe, as popen reads only the standard output. */
        snprintf(command, sizeof command,
                 "rm -rf own && cp -r '%s/../../examples/counter' own && sed -i '%s' own/%s && "
                 "'%s/makevi' own.vi '%s/examples/counter.bin' own 2>&1",
                 build, kCases[i].edit, kCases[i].file, build, build);
        FILE* const output = popen(command, "r");
        /* One byte is left for the zero that ends the text; without a pipe the text is empty. */
        said[output ? fread(said, 1, sizeof said - 1, output) : 0] = 0;
        /* pclose gives the command's status, and zero would mean that makevi accepted the mistake.
           The message is compared as well, because a failed cp or sed gives a nonzero status, too. */
        if (output && pclose(output) && strstr(said, kCases[i].says)) continue;
        printf("%s: %s\n", kCases[i].says, said);
        failures++;
    }
    return failures;
}
