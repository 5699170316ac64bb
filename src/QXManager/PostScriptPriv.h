// What the sources that write pages as PostScript share. A page is an image that can only be drawn on. Its coordinates
// are points from its upper left corner, as on the screen; the transform at the start of each page turns them over.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "QXManager/Pixels.h"
#include "QXManager/PostScript.h"
#include "QXManager/PrintManager.h"

struct PrintPage {  // a page in the image table; the file and the record are borrowed
    int32_t depth;  // 1: black and white
    File file;
    PrintRecordHandle record;
    uint64_t copied = 0;  // bytes that the user's file has already
};
MgErr ICreatePSImage(WindHandle window, int32_t depth, File file, int32_t* image, PrintRecordHandle record);
void PSFlushFileToPrinter(PrintPage& page);  // begins a page
void PSClosePage(PrintPage& page);
extern const char kPSProlog[];

constexpr int32_t kPlainEPS = 1, kFullEPS = 5;  // modes of DSetOutputMode; kPlainEPS has no backgrounds

// The settings that were written last, which the printer therefore has.
struct PSState {
    PrintPage* page = nullptr;  // the open page
    bool hasClip = false;       // whether a clip was written; if not, the next drawing writes it
    Rect clip = {};
    bool hasPen = false;  // whether the next three were written
    uint32_t color = 0;
    uint32_t dashes = 0;
    int32_t tenthsOfWidth = 0;
    std::string pattern;  // the operands of "fillpat"; empty: shapes are solid
    std::string font;
    struct Scope {  // settings to restore when another resolution ends
        bool hasClip;
        Rect clip;
        PenSel pen;
        int32_t originH, originV;
    };
    std::vector<Scope> scopes;
};
extern PSState gPS;

// Collects text for the page, and writes it when there is enough. The first failure becomes the print error.
class PSText {
public:
    PSText& operator<<(std::string_view text) {
        if (text.size() > kRoom - m_length) return AddLong(text);
        text.copy(m_text + m_length, text.size());
        m_length += text.size();
        return *this;
    }
    PSText& operator<<(const char* text) { return *this << std::string_view(text); }
    PSText& operator<<(char c) { return *this << std::string_view(&c, 1); }
    PSText& operator<<(int32_t number) {
        Reserve(kLongestNumber);
        m_length = size_t(AddNumber(m_text + m_length, number) - m_text);
        return *this;
    }
    PSText& Fixed(double number, int decimals);  // a decimal point, whatever the locale has
    // Answers room for text that the caller writes itself; Took tells its end.
    char* Room(size_t size) {
        Reserve(size);
        return m_text + m_length;
    }
    void Took(const char* end) { m_length = size_t(end - m_text); }
    void Flush();
    void Forget() { m_length = 0; }
    static char* AddNumber(char* to, int64_t number);

private:
    static constexpr size_t kRoom = 32000, kLongestNumber = 24;
    void Reserve(size_t size) {
        if (size > kRoom - m_length) Flush();
    }
    PSText& AddLong(std::string_view text);

    size_t m_length = 0;
    char m_text[kRoom];
};
extern PSText gPSText;

void PSUpdateClip();  // call it before anything is drawn
float PSLineWidthScale();
std::string PSColorOperator(uint32_t color);
std::string PSEscapeString(std::string_view text);
void PSSelectFont(int32_t font);

// PSDrawTextPiece draws text from a point on the base line; size: its size on the screen.
enum class TextTurn;
void PSDrawTextPiece(Point32 start, const uint8_t* text, int32_t length, int32_t font, Point32 size, TextTurn turn);

// Draws a part of a block. maskPart has the same size; the mask may have no pixels.
void PSCopyImage(const PixelBlock& block, const PixelArea& part, const PixelBlock& mask, const PixelArea& maskPart,
                 bool alpha, const Rect& to, uint32_t fore, uint32_t back);
