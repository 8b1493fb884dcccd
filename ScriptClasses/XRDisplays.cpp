/*
 * Registers the display subsystem and its descriptor under their engine names, and passes the
 * engine's InvokeDisplayFocusChanged call on to the callback kept in that display.
 */
#include "ScriptClasses/XRDisplays.h"

namespace QuarnEngine::XR
{

static constexpr char kAssembly[] = "QuarnEngine.XRModule.dll";

static const auto s_XRDisplaySubsystem =
    Class<XRDisplaySubsystem, IntegratedSubsystem>("QuarnEngine.XR.XRDisplaySubsystem", kAssembly)
        .Method("InvokeDisplayFocusChanged",
                [](XRDisplaySubsystem* display, bool focus)
                {
                    // The pointer is null until a game sets it, and a null function pointer must
                    // not be called, so without a callback the event is dropped.
                    if (display->displayFocusChanged)
                        display->displayFocusChanged(focus);
                })
        .ConstructedAtBirth();
static const auto s_XRDisplaySubsystemDescriptor = Class<XRDisplaySubsystemDescriptor, IntegratedSubsystemDescriptor>(
                                                       "QuarnEngine.XR.XRDisplaySubsystemDescriptor", kAssembly)
                                                       .ConstructedAtBirth();

} // namespace QuarnEngine::XR
