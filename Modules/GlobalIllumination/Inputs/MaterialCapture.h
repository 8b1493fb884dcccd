#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"

struct EnlightenSceneMapping;
struct RadiosityData;

// A GI system's surfaces are drawn, and the solver's input is made of it: the colours lie in the system's
// RadiosityData, from where they go to the solver. `system` is its input hash. Main thread only.

/// Waits for the device. Without emission, the system goes on glowing as it did. Returns false when something is
/// missing, or the device can't draw.
bool CaptureSystemMaterials(const Hash128& system, const EnlightenSceneMapping& mapping, bool withEmission,
                            RadiosityData& data);

/// The same without waiting:
///
///     auto* capture = NewWithLabel<MaterialCapture>(kMemGI);
///     if (capture->Start(system, mapping, withEmission, data)) ...
///     ...                                                           // frames later
///     if (!capture->IsPending())
///         capture->Finish(data);
class MaterialCapture
{
public:
    /// Returns false when something is missing. If the device refuses, it is Finish that fails.
    bool Start(const Hash128& system, const EnlightenSceneMapping& mapping, bool withEmission, RadiosityData& data);
    bool IsPending();
    /// Returns false when the device has failed, or the data are not those of the same system any more.
    bool Finish(RadiosityData& data);

private:
    /// A picture on its way.
    struct Readback
    {
        ~Readback();
        bool IsPending() { return textureID != 0 && data.Update() == kAsyncReadbackPending; }

        int32_t textureID = 0; ///< a borrowed render texture, unless the game ends meanwhile; 0 when there is none
        AsyncGPUReadbackData data;
    };

    Readback m_Albedo, m_Emission;
    bool m_HasEmission = false;
};
