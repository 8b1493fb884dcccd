/*
 * Registers Canvas, CanvasGroup and CanvasRenderer with the scripting runtime while static objects
 * are initialised. The engine reaches the C++ side through the static methods bound to Canvas; of
 * these, only SendWillRenderCanvases does anything: it runs the functions in s_WillRenderCanvases.
 */
#include "ScriptClasses/Canvas.h"

namespace QuarnEngine
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.UIModule.dll";

// Each string has to be the name that the engine looks up, with the matching C++ signature beside
// it.
const auto s_Canvas = Class<Canvas, Behaviour>("QuarnEngine.Canvas", kAssembly)
                          .StaticMethod("SendPreWillRenderCanvases", &Canvas::SendPreWillRenderCanvases)
                          .StaticMethod("SendWillRenderCanvases", &Canvas::SendWillRenderCanvases)
                          .StaticMethod("BeginRenderExtraOverlays", &Canvas::BeginRenderExtraOverlays)
                          .StaticMethod("RenderExtraOverlaysBefore", &Canvas::RenderExtraOverlaysBefore)
                          .StaticMethod("EndRenderExtraOverlays", &Canvas::EndRenderExtraOverlays)
                          .ConstructedAtBirth();
const auto s_CanvasGroup = Class<CanvasGroup, Behaviour>("QuarnEngine.CanvasGroup", kAssembly).ConstructedAtBirth();
const auto s_CanvasRenderer =
    Class<CanvasRenderer, Component>("QuarnEngine.CanvasRenderer", kAssembly).ConstructedAtBirth();
} // namespace

} // namespace QuarnEngine
