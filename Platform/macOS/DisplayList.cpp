#include "Runtime/Screens/DisplayList.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Platform/macOS/SecondaryDisplayWindow.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>
#include <utility>

static DisplayRecord s_Displays[ScreenManagerOSXStandalone::kDisplayCount];
static int32_t s_DisplayCount;

static DisplayRecord DescribeDisplay(const Host::Screen& screen, int32_t index)
{
    DisplayRecord record;
    record.displayID = screen.id;
    record.screenIndex = index;
    record.backingScale = IsRetinaReady() ? float(screen.backingScale) : 1;
    record.systemWidth = record.renderingWidth = int32_t(screen.frame.width * record.backingScale);
    record.systemHeight = record.renderingHeight = int32_t(screen.frame.height * record.backingScale);
    record.x = int32_t(screen.frame.x);
    record.y = int32_t(screen.frame.y);
    record.refreshRate = GetDisplayRefreshPeriod(screen.id);
    for (const DisplayRecord& known : s_Displays)
        if (known.displayID == screen.id)
            record.isActive = known.isActive;
    return record;
}

void UpdateDisplayList()
{
    DisplayRecord displays[std::size(s_Displays)];
    int32_t count = 0;
    for (const Host::Screen& screen : Host::Desktop::Get().GetScreens())
    {
        if (count == std::ssize(displays))
            break;
        displays[count] = DescribeDisplay(screen, count);
        ++count;
    }
    const auto isMain = [](const DisplayRecord& display) { return display.x == 0 && display.y == 0; };
    DisplayRecord* main = std::find_if(displays, displays + count, isMain);
    if (main != displays + count)
        std::swap(*main, displays[0]);
    displays[0].isActive = true;
    std::copy(std::begin(displays), std::end(displays), s_Displays);
    s_DisplayCount = count;
    SecondaryDisplayWindow::UpdateDisplayIndices();
}

void RecreateScriptDisplayList()
{
    const ScriptingArrayPtr indices = scripting_array_new(GetCommonScriptingClasses().intPtr, s_DisplayCount);
    for (int32_t i = 0; i < s_DisplayCount; ++i)
        GetScriptingArrayElements<intptr_t>(indices)[i] = i;
    ScriptingInvocation invocation(GetCoreScriptingClasses().Display_RecreateDisplayList);
    invocation.AddArray(indices);
    invocation.InvokeChecked();
}

int32_t GetDisplayCount()
{
    return s_DisplayCount;
}

const DisplayRecord* GetDisplayInfo(int32_t index)
{
    return index >= 0 && index < s_DisplayCount ? &s_Displays[index] : nullptr;
}

bool IsDisplayActive(int32_t index)
{
    const DisplayRecord* display = GetDisplayInfo(index);
    return index == GetMainDisplayIndex() || (display && display->isActive);
}

void GetDisplaySystemSize(int32_t index, int32_t& width, int32_t& height)
{
    const DisplayRecord* display = GetDisplayInfo(index);
    if (!display)
        return;
    width = display->systemWidth;
    height = display->systemHeight;
}

void GetDisplayRenderingSize(int32_t index, int32_t& width, int32_t& height)
{
    const DisplayRecord* display = GetDisplayInfo(index);
    if (!display)
        return;
    const bool isMain = index == GetMainDisplayIndex();
    width = isMain ? GetScreenManager().GetWidth() : display->renderingWidth;
    height = isMain ? GetScreenManager().GetHeight() : display->renderingHeight;
}

void GetDisplayRenderingBuffers(int32_t index, RenderSurfaceHandle& color, RenderSurfaceHandle& depth)
{
    if (GetGfxDeviceRendererType() == kGfxDeviceMetal)
        GetMetalDisplayRenderingBuffers(index, color, depth);
}

bool ActivateDisplay(int32_t index)
{
    ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    if (!GetDisplayInfo(index) || !screenManager || !screenManager->ActivateDisplayFullscreenOnce())
        return false;
    if (IsDisplayActive(index))
        return true;

    const ScopedDeviceOwnership ownership;
    s_Displays[index].isActive = GetRealGfxDevice()->ActivateDisplay(uint32_t(index));
    return true;
}

/// The edges belong to it.
static bool Contains(const DisplayRecord& display, int32_t x, int32_t y)
{
    const int32_t right = int32_t(display.x + display.renderingWidth / display.backingScale);
    const int32_t top = int32_t(display.y + display.renderingHeight / display.backingScale);
    return x >= display.x && x <= right && y >= display.y && y <= top;
}

int32_t RelativeMouseAt(int32_t x, int32_t y, int32_t& relativeX, int32_t& relativeY)
{
    relativeX = relativeY = 0;
    const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    const auto mainGeometry = screenManager ? screenManager->GetDisplayViewGeometry(0) : std::nullopt;
    if (!mainGeometry)
        return 0;
    const Host::View& mainView = *screenManager->GetView(0);
    const Host::Point onScreen = ConvertRenderPixelToScreenPoint(mainView, *mainGeometry, Vector2f(float(x), float(y)));
    const int32_t pointX = int32_t(onScreen.x), pointY = int32_t(onScreen.y);
    for (int32_t i = 0; i < s_DisplayCount; ++i)
    {
        const DisplayRecord& display = s_Displays[i];
        if (!display.isActive || !Contains(display, pointX, pointY))
            continue;
        const Host::View* view = screenManager->GetView(uint32_t(i));
        if (!view)
            return i;
        const Vector2f pixel = ConvertViewPointToRenderPixel(*screenManager->GetDisplayViewGeometry(uint32_t(i)),
                                                             ConvertScreenPointToViewPoint(*view, onScreen));
        relativeX = int32_t(pixel.x);
        relativeY = int32_t(pixel.y);
        return i;
    }
    return 0;
}
