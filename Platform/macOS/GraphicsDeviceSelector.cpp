#include "Platform/macOS/GraphicsDeviceSelector.h"

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"

GraphicsDeviceSelector& GetGraphicsDeviceSelector()
{
    static GraphicsDeviceSelector s_Selector;
    return s_Selector;
}

bool GraphicsDeviceSelector::UsesMetal() const
{
    if (IsGfxDevice())
        return GetGfxDeviceRendererType() == kGfxDeviceMetal;
    if (HasCommandLineArgument("force-glcore"))
        return false;
    return HasCommandLineArgument("force-metal") || GetChosenRenderer() == kGfxDeviceMetal;
}

dynamic_array<core::string> GraphicsDeviceSelector::GetDeviceNames() const
{
    dynamic_array<core::string> names;
    if (UsesMetal())
        for (const Gpu::Ref<Gpu::Device>& device : CopySortedMetalDevices())
            names.emplace_back(device->GetName().c_str());
    return names;
}

void GraphicsDeviceSelector::SelectDevice(int32_t index, core::string_ref name)
{
    if (!UsesMetal())
        return;
    const dynamic_array<core::string> names = GetDeviceNames();
    m_SelectedIndex = int32_t(names.size()) - 1;
    if (size_t(index) < names.size() && names[index] == name)
        m_SelectedIndex = index;
    while (m_SelectedIndex != kNoChoice && names[m_SelectedIndex] != name)
        --m_SelectedIndex;
}
