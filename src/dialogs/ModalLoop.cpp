#include "dialogs/ModalLoop.h"

#include <utility>

#include "windows/MainLoop.h"

static ModalLoop* gInnermost;

ModalLoop::ModalLoop() : m_outer(std::exchange(gInnermost, this)) {}
ModalLoop::~ModalLoop() {
    gInnermost = m_outer;
    if (m_outer && m_outer->m_hasEnded) WQuitNestedMainLoop();  // what ended it only reached the loop of this one
}
void ModalLoop::Run() {
    while (!m_hasEnded && !IsQuitRequested()) WMainLoop(true);
}
void ModalLoop::End() {
    m_hasEnded = true;
    WQuitNestedMainLoop();
}
