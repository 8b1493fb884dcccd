/*
 * Lets shader tests run without graphics hardware: it builds on the null device, reports Metal as
 * its renderer, and is the global device for as long as it lives. States are stored with the
 * description they were made from, so tests can inspect them.
 */
#pragma once

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Threads/CurrentThread.h"

#include <gtest/gtest.h>

#include <list>

/// A device that has programs for Metal, and keeps the states that it makes. Only the main thread may use it.
class ShaderTestDevice final : public NullGfxDevice
{
public:
    static constexpr int32_t kProgramType = 23;

    ShaderTestDevice() : NullGfxDevice(kMemGfxDevice)
    {
        m_Renderer = kGfxDeviceMetal;
        // Both global pointers name this object until the destructor sets them to null. Two of
        // these must not overlap, as the first to go would uninstall the other.
        SetRealGfxDevice(this);
        SetGfxDevice(this);
    }
    ~ShaderTestDevice() override
    {
        SetGfxDevice(nullptr);
        SetRealGfxDevice(nullptr);
    }

    /// Any code is broken.
    GpuProgram* CreateGpuProgram(uint32_t type, const dynamic_array<uint8_t>& code,
                                 GpuProgramCreationRecord& record) override
    {
        return code.empty() ? NullGfxDevice::CreateGpuProgram(type, code, record) : nullptr;
    }

    const DeviceBlendState* CreateBlendState(const GfxBlendState& state) override { return Keep(m_Blend, state); }
    const DeviceDepthState* CreateDepthState(const GfxDepthState& state) override { return Keep(m_Depth, state); }
    const DeviceRasterState* CreateRasterState(const GfxRasterState& state) override { return Keep(m_Raster, state); }
    const DeviceStencilState* CreateStencilState(const GfxStencilState& state) override
    {
        return Keep(m_Stencil, state);
    }
    void AddSetPassCallStat() override { ++setPassCalls; }

    int setPassCalls = 0;

private:
    template <class DeviceState, class State>
    const DeviceState* Keep(std::list<DeviceState>& states, const State& state)
    {
        EXPECT_TRUE(CurrentThread::IsMainThread());
        // Equal descriptions share one object, so their pointers are equal too. A std::list never
        // moves its elements when it grows, which keeps pointers handed out earlier valid until
        // the device is destroyed.
        for (const DeviceState& known : states)
            if (known.sourceState == state)
                return &known;
        return &states.emplace_back(DeviceState{state});
    }

    std::list<DeviceBlendState> m_Blend;
    std::list<DeviceDepthState> m_Depth;
    std::list<DeviceRasterState> m_Raster;
    std::list<DeviceStencilState> m_Stencil;
};
