// As long as it runs, the user can only answer whoever began it; other events are handled, and programs go on. They
// nest. For the UI thread.
#pragma once

class ModalLoop {
public:
    ModalLoop();
    ~ModalLoop();
    ModalLoop(const ModalLoop&) = delete;
    ModalLoop& operator=(const ModalLoop&) = delete;

    void Run();  // until its end, or that of the application
    void End();  // also when another one runs within it, which goes on
    bool HasEnded() const { return m_hasEnded; }

private:
    ModalLoop* const m_outer;
    bool m_hasEnded = false;
};
