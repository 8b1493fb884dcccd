#include "Platform/Metal/SecondaryDisplayList.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>
#include <utility>

SecondaryDisplayRecord* SecondaryDisplayList::FindDisplay(uint32_t index) const
{
    const auto found =
        std::ranges::find_if(m_Displays, [&](const auto& each) { return each->window.GetDisplayIndex() == index; });
    return index != uint32_t(GetMainDisplayIndex()) && found != m_Displays.end() ? found->get() : nullptr;
}

MetalSurfaceHelper* SecondaryDisplayList::FindSurface(uint32_t index) const
{
    if (index == uint32_t(GetMainDisplayIndex()))
        return m_Main;
    const SecondaryDisplayRecord* const display = FindDisplay(index);
    return display ? &display->window.GetView()->GetMetalSurface() : nullptr;
}

bool SecondaryDisplayList::ActivateDisplay(uint32_t index)
{
    const DisplayRecord* const record = GetDisplayInfo(int32_t(index));
    ScreenManagerOSXStandalone* const screenManager = ScreenManagerOSXStandalone::Get();
    if (!record || record->isActive || !screenManager || !screenManager->GetMainView())
        return false;
    m_Main = &screenManager->GetMainView()->GetMetalSurface();
    std::erase_if(m_Displays, [](const auto& each) { return each->window.GetDisplayIndex() == 0; }); // unplugged ones
    SecondaryDisplayRecord& display = *m_Displays.emplace_back(std::make_unique<SecondaryDisplayRecord>());
    display.window.Open(*record, index);
    display.window.GetView()->GetMetalSurface().hdrSettings = &display.hdrSettings;
    display.window.GetView()->SetDrawableSize(record->renderingWidth, record->renderingHeight);
    Activate(*GetMainMetalDevice(), *m_Main);
    return true;
}

void SecondaryDisplayList::Activate(GfxDeviceMetal& device, MetalSurfaceHelper& helper)
{
    device.EndRenderEncoding();
    SetActiveMetalSurface(helper);
    QuarnDisplaySurfaceMTL* const surface = GetActiveMetalSurface();
    if (!surface || !surface->GetColorSurface())
        return;
    surface->PrepareBackbuffer();
    device.PrepareBackbufferTarget(surface->GetColorSurface(), surface->GetDepthSurface());
}

/// Goes back to the main display, which has been drawn already, as the first of each frame.
void SecondaryDisplayList::ReturnToMain(GfxDeviceMetal& device)
{
    device.EndRenderEncoding();
    SetActiveMetalSurface(*m_Main);
    const QuarnDisplaySurfaceMTL* const surface = GetActiveMetalSurface();
    if (surface && surface->GetColorSurface())
        device.ReturnToBackbufferTarget(surface->GetColorSurface(), surface->GetDepthSurface());
}

bool SecondaryDisplayList::SetActiveDisplay(GfxDeviceMetal& device, uint32_t index)
{
    MetalSurfaceHelper* const helper = FindSurface(index);
    if (!helper)
        return index == uint32_t(GetMainDisplayIndex()); // it has been active all the time
    if (helper->surface.get() != GetActiveMetalSurface())
    {
        if (helper == m_Main)
            ReturnToMain(device);
        else
            Activate(device, *helper);
    }
    if (SecondaryDisplayRecord* const display = FindDisplay(index))
        display->isDrawn = true;
    return true;
}

void SecondaryDisplayList::PresentSecondaryDisplays(GfxDeviceMetal& device)
{
    if (!m_Main)
        return;
    for (const auto& display : m_Displays)
    {
        if (!std::exchange(display->isDrawn, false))
            continue; // it goes on showing its last picture
        SetActiveMetalSurface(display->window.GetView()->GetMetalSurface());
        QuarnDisplaySurfaceMTL* const surface = GetActiveMetalSurface();
        if (!surface)
            continue;
        device.EndLastPass();
        surface->Present();
        device.SubmitFrame(false);
        surface->SwapDrawableProxies();
    }
    SetActiveMetalSurface(*m_Main);
}

void SecondaryDisplayList::GetBackbufferSurfaces(int32_t index, RenderSurfaceBase*& color,
                                                 RenderSurfaceBase*& depth) const
{
    if (!GetDisplayInfo(index))
        return;
    const ScreenManagerOSXStandalone* const screenManager = ScreenManagerOSXStandalone::Get();
    PlayerWindowView* const main = screenManager ? screenManager->GetMainView() : nullptr;
    const bool isMain = index == GetMainDisplayIndex();
    const MetalSurfaceHelper* const helper = isMain ? (main ? &main->GetMetalSurface() : nullptr) : FindSurface(index);
    if (!helper || !helper->surface)
        return;
    color = helper->surface->GetColorSurface();
    depth = helper->surface->GetDepthSurface();
}
