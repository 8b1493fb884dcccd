#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/IntermediateRenderer.h"

/// Lets scripts draw in a camera, among all else that it draws. They are given the address of their data: when the
/// camera takes the renderer up, when it is its turn to be drawn, and when the camera is done with it.
class UIRIntermediateRenderer final : public IntermediateRenderer
{
public:
    enum Callbacks : uint32_t
    {
        kCallsOnAdd = 1,
        kCallsOnExecute = 2,
        kCallsOnCleanup = 4
    };

    /// Copies the data. `order` is its place among everything that the camera draws at the same place.
    UIRIntermediateRenderer(const RenderParams& params, const Matrix4x4f& matrix, const AABB& localBounds,
                            uint16_t order, uint32_t callbacks, const void* userData, size_t userDataSize);

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

private:
    struct alignas(16) UserDataBlock // large enough for any struct of scripts
    {
        uint8_t bytes[16];
    };

    const uint16_t m_Order;
    const uint32_t m_Callbacks;
    dynamic_array<UserDataBlock> m_UserData{kMemTempJobAlloc};
};
