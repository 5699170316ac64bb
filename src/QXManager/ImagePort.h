#pragma once
#include "qxrt/Images.h"

class ImagePort {  // While it lives, drawing goes to the image.
public:
    explicit ImagePort(int32_t image) : m_image(image) { IOpen(image, &m_saved); }
    ~ImagePort() { IClose(m_image, &m_saved); }
    ImagePort(const ImagePort&) = delete;
    ImagePort& operator=(const ImagePort&) = delete;

private:
    const int32_t m_image;
    IPortSave m_saved;
};
