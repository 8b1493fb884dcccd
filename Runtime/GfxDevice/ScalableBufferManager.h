#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/RenderSurface.h"

/// Tells the device of a change. The record lives as long as the manager.
struct DynamicResolutionScale
{
    float width;
    float height;
    uint32_t vSyncCount; ///< of the quality level at that time
};

/// Dynamic resolution: draws into a part of certain render surfaces, to save time. Scripts set how large a part.
/// Main thread only.
class ScalableBufferManager
{
public:
    ScalableBufferManager();

    float GetWidthScaleFactor() const { return m_WidthScaleFactor; }
    float GetHeightScaleFactor() const { return m_HeightScaleFactor; }
    /// Factors are clamped to 0.000001 ... 1. Does nothing on devices that can't, nor when one is NaN.
    void ResizeBuffers(float widthScale, float heightScale);

    // Surfaces with kSurfaceCreateDynamicallyScaled come and go through the device.
    void RegisterRenderSurface(RenderSurfaceBase* surface);
    /// `reset` gives the surface its full size back.
    void UnregisterRenderSurface(RenderSurfaceBase* surface, bool reset);

private:
    bool IsScaled() const { return m_WidthScaleFactor != 1.0F || m_HeightScaleFactor != 1.0F; }
    void AddToHistory();

    float m_WidthScaleFactor = 1.0F;
    float m_HeightScaleFactor = 1.0F;
    dynamic_array<RenderSurfaceBase*> m_Surfaces; // sorted
    DynamicResolutionScale m_History[3] = {};     // the device may still read the older ones
    uint32_t m_HistoryNext = 0;
};

/// The manager is made on first use.
ScalableBufferManager& GetScalableBufferManager();
