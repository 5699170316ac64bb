// A window of its own that shows a 3-D scene, outside every panel. For the UI thread. Who works on one holds it:
// closing it only hides it, and it goes with its last reference.
#pragma once
#include <string>

#include "qxrt/Rectangles.h"

class SceneView;
struct ImageData;

class SceneWindow {
public:
    virtual void AddRef() = 0;
    virtual void Release() = 0;
    virtual SceneView* View() = 0;
    virtual Rect GetContentRect() = 0;  // global, as the next
    virtual void SetSize(const Rect& content) = 0;
    virtual std::string GetTitle() = 0;
    virtual void SetTitle(const std::string& title) = 0;
    virtual uint32_t GetState() = 0;  // 0 normal, 1 minimized, 2 maximized, 3 hidden
    virtual void SetState(uint32_t state) = 0;
    virtual bool RedrawsWhileDragged() = 0;
    virtual void RedrawWhileDragged(bool on) = 0;
    virtual void Render() = 0;
    virtual void Invalidate() = 0;
    virtual MgErr GetImage(ImageData* image) = 0;  // of 24 bits a pixel

protected:
    ~SceneWindow() = default;
};
SceneWindow* CreateSceneWindow();  // hidden, with one reference; null: there can be none

struct SceneWindowHold {
    explicit SceneWindowHold(SceneWindow& its) : window(its) { window.AddRef(); }
    ~SceneWindowHold() { window.Release(); }
    SceneWindowHold(const SceneWindowHold&) = delete;
    SceneWindowHold& operator=(const SceneWindowHold&) = delete;
    SceneWindow& window;
};
