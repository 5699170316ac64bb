// Drawing on pages of a printer, which becomes PostScript.
#pragma once
#include "qxrt/Files.h"
#include "qxrt/Images.h"
#include "qxrt/Rectangles.h"

bool DrawingToPrinter();  // true when the port is a page, or a picture to be drawn on one

// Collects the drawing within a rectangle, as long as it lives, and brings it onto the page as one picture. Pages can't
// take rendered bodies or translucent drawing, but pictures can. On other ports everything is drawn at once.
class PictureForPage {
public:
    explicit PictureForPage(const Rect& r);
    ~PictureForPage();
    PictureForPage(const PictureForPage&) = delete;
    PictureForPage& operator=(const PictureForPage&) = delete;

private:
    const Rect m_place, m_bounds;
    int32_t m_picture = 0;
    IPortSave m_port = {};
};

// In dots per inch, at most 1000 each. Answers 1, and changes nothing, if either is 0.
int32_t PSSetPrinterResolution(int32_t horizontal, int32_t vertical);
void PSGetPrinterResolution(int32_t* horizontal, int32_t* vertical);

// Drawing between these two calls is scaled about this point of the page.
void PSBeginSectionScale(const float* scale, int32_t v, int32_t h);
void PSEndSectionScale();
// Between these calls it answers all of the page in scaled coordinates, if the port's corner is at `corner`. At other
// times it changes nothing.
void PSGetScaledPage(Point corner, Rect* page);

// A file that gets every document as well; null: there is none. The caller owns it.
extern File gPSUserFile;

// Makes an image whose drawing becomes Encapsulated PostScript in the file, which stays open. There must be a port.
// Failed writes set the print error.
class EPSDrawing {
public:
    EPSDrawing(File file, int32_t width, int32_t height);
    ~EPSDrawing();
    EPSDrawing(const EPSDrawing&) = delete;
    EPSDrawing& operator=(const EPSDrawing&) = delete;
    MgErr Status() const { return m_status; }
    int32_t Image() const { return m_image; }

private:
    UHandle m_record;
    int32_t m_image = 0;
    MgErr m_status;
};
