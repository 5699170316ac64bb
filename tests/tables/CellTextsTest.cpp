/*
 * Checks that AddCellText quotes cells in such a way that CellsByRow can split the text into the
 * same cells again, and that quotes which belong to the text are left alone.
 */
#include "tables/CellTexts.h"

#include "FuzzTexts.h"

using Rows = std::vector<std::vector<std::string>>;

TEST(CellTextsTest, SpreadsheetsGetAndGiveCellsWithTabsAndLineEnds) {
    std::string text;
    for (const char* const cell : {"two\nlines", "a\tb \"c\"", "\"Inn\"", "12\" pipe", ""}) {
        AddCellText(cell, &text);
        text += '|';
    }
    // A cell is quoted if it has a tab or a line end or begins with a quote, and quotes in it are
    // then doubled. A quote farther on, as after 12, needs nothing.
    EXPECT_EQ("\"two\nlines\"|\"a\tb \"\"c\"\"\"|\"\"\"Inn\"\"\"|12\" pipe||", text);

    EXPECT_EQ((Rows{{"two\nlines", "a\tb \"c\"", "5"}, {"", "6"}}),
              CellsByRow("\"two\nlines\"\t\"a\tb \"\"c\"\"\"\t5\n\t6"));
    EXPECT_EQ((Rows{{"\"Inn\"", "\"5\" or \"6\"", "\""}}), CellsByRow("\"Inn\"\t\"5\" or \"6\"\t\"\n"))
        << "these quotes are part of the text";
    EXPECT_EQ((Rows{{"Anna", "Rome", "24\""}, {"Bert", "\"", "27\""}, {"Carl", "\"", "\""}}),
              CellsByRow("Anna\tRome\t24\"\nBert\t\"\t27\"\nCarl\t\"\t\""))
        << "ditto marks";
    EXPECT_EQ((Rows{{"\nname", "5"}, {"a", "\n\n\"b\""}}), CellsByRow("\"\nname\"\t5\na\t\"\n\n\"\"b\"\"\"\n"))
        << "cells that begin with an empty line";
    // One tab before the line end closes the last cell and adds none, but a second one makes an
    // empty cell.
    EXPECT_EQ((Rows{{"5"}, {"6", ""}, {"7"}}), CellsByRow("5\t\n6\t\t\n7\t")) << "exported, or from older versions";
}

TEST(CellTextsTest, FuzzedCellsComeBack) {
    constexpr std::string_view kPieces[] = {"\"", "\"", "\t", "\n", "\r", "a"};
    Fuzz(3000, [&](FuzzRandom& random) {
        Rows rows(1 + random() % 3, std::vector<std::string>(1 + random() % 3));
        std::string text;
        for (std::vector<std::string>& row : rows) {
            for (std::string& cell : row) {
                cell = AnyText(kPieces, 6, random);
                cell.erase(0, cell.find_first_not_of("\t\n"));  // a quote before them would be a ditto mark
                AddCellText(cell, &text);
                // The tab after the last cell keeps a row with one empty cell from being lost.
                text += '\t';
            }
            text += '\n';
        }
        EXPECT_EQ(rows, CellsByRow(text));
        // Nothing is compared here: damaged text just has to be read without a crash.
        CellsByRow(Damaged(text, random));
    });
}
