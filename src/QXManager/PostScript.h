// Pages of a printer as the target of drawing, which becomes PostScript.
#pragma once
#include "qxrt/Files.h"
#include "qxrt/Images.h"
#include "qxrt/Rectangles.h"

bool DrawingToPrinter();  // the current port is a page, or the picture for one

// What is drawn within this rectangle meanwhile comes onto the page as one picture: a page takes no rendered bodies and
// nothing that lets through what lies below, but a picture finds a way. On other ports it is drawn at once.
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

// Dots per inch, at most 1000 each. 1 for 0 in either: the former ones stay.
int32_t PSSetPrinterResolution(int32_t horizontal, int32_t vertical);
void PSGetPrinterResolution(int32_t* horizontal, int32_t* vertical);

// What is drawn between the two is scaled about this point of the page.
void PSBeginSectionScale(const float* scale, int32_t v, int32_t h);
void PSEndSectionScale();
// All of the page in the coordinates that drawing has between them, where the port's corner is at this one. Otherwise
// nothing changes.
void PSGetScaledPage(Point corner, Rect* page);

// Gets every document as well; null: none. The caller's.
extern File gPSUserFile;

// An image whose drawing becomes Encapsulated PostScript in the file, which stays open. There is a port already. Failed
// writes are the print error.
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
