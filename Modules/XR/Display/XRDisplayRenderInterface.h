#pragma once

#include "Runtime/Camera/XRRenderInterface.h"

#include <optional>

class XRDisplaySubsystem;

/// The XR display for cameras and renderers, which ask it whether or not there is one.
class XRDisplayRenderInterface final : public XRRenderInterface
{
public:
    static XRDisplayRenderInterface& Get();

    void Attach(XRDisplaySubsystem* display);
    /// Detaches a display. Nothing happens when another one has come since.
    void Detach(const XRDisplaySubsystem* display);

    bool IsLateLatchingEnabled() const override;
    bool IsLateLatchingDebugEnabled() const override;
    void BeginLateLatchedCamera(Camera& camera) override;
    void EndLateLatchedCamera(Camera& camera) override;
    uint32_t GetLateLatchKind(uint32_t index) const override;
    uint32_t GetLateLatchSlot(uint32_t index) const override;
    bool AssignLateLatchIndex(const TransformHierarchy& hierarchy, uint32_t node, uint16_t& index,
                              uint32_t kind) override;

    bool TryGetRenderPassParameters(int32_t (&points)[4], int32_t width, int32_t height) override;
    bool HasFoveatedTextures() const override;
    void SetHasFoveatedTextures(bool hasFoveated) override;

private:
    XRDisplayRenderInterface();

    const bool m_LatchesLateAnyway; ///< the game's settings say so. Asked for each object that is drawn
    XRDisplaySubsystem* m_Display = nullptr;
    mutable std::optional<uint64_t> m_PreInitFlags;
};
