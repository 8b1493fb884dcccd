/*
 * Binds the script calls that read and change light probes and that find the light between them.
 * For the probes of the active scene the answers come from the shared data of
 * GetCurrentLightProbes, for others from the asset itself. Light at a position is found by a
 * LightProbeContext: some calls set one up for themselves, while a query made by Create keeps one
 * for many calls until Destroy.
 */
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightmapSettings.h"

#define LIGHT_PROBES "QuarnEngine.LightProbes"
#define QUERY "QuarnEngine.LightProbesQuery"

namespace
{
// The probes of the active scene stand for those of all scenes.

bool IsActive(const LightProbes& probes)
{
    return &probes == GetLightmapSettingsLightProbes();
}
// Positions, counts and coefficients all make the same choice between shared and own data, so that
// an index means the same probe in each of them.
const LightProbeData& GetData(const LightProbes& self)
{
    return IsActive(self) ? GetCurrentLightProbes().GetSharedData().data : self.GetData();
}

dynamic_array<SphericalHarmonicsL2> GetCoefficients(const LightProbes& self)
{
    return IsActive(self) ? GetCurrentLightProbes().GetSharedData().coefficients : self.GetBakedCoefficients();
}
void SetCoefficients(LightProbes& self, std::span<const SphericalHarmonicsL2> values)
{
    dynamic_array<SphericalHarmonicsL2> coefficients(values.data(), values.data() + values.size());
    if (IsActive(self))
    {
        LightProbesManager& all = GetCurrentLightProbes();
        all.SetBakedCoefficients(coefficients);
        // If the active asset has 10 of 30 probes, a script passes 30 values. All 30 go to the
        // manager, and the asset then gets the 10 for its own positions. With another number of
        // values this step is skipped, and the asset is handed the values as they came.
        if (coefficients.size() == all.GetSharedData().coefficients.size())
        {
            // The asset takes only the light of its own probes, for when its scene is loaded again.
            coefficients = self.GetBakedCoefficients();
            all.CopyLight(self.GetPositions(), coefficients);
        }
    }
    self.SetBakedCoefficients(coefficients);
}

// A renderer without lightmaps may use probes. One with a lightmap may do so only if it has at
// least two LOD levels and real-time global illumination is on. A missing renderer gives false.
bool AreLightProbesAllowed(const Renderer* renderer)
{
    if (!renderer)
        return false;
    const RendererData& data = renderer->GetRendererData();
    if (!data.HasLightmap(kStaticLightmap) && !data.HasLightmap(kDynamicLightmap))
        return true;
    uint32_t group;
    uint8_t levels;
    renderer->GetLODInfo(group, levels);
    const LightingSettings* const lighting = GetLightingSettings();
    return levels >= 2 && lighting && lighting->GetRealtimeGI();
}

SphericalHarmonicsL2 GetInterpolatedProbe(const Vector3f& position, Renderer* renderer)
{
    LightProbeContext context;
    context.Init();
    LightProbeSample sample;
    // The renderer's hint tells where to begin the search; without a renderer, -1 stands for no
    // hint.
    context.FindTetrahedron(position, renderer ? renderer->GetLightProbeHint() : -1, sample);
    return context.GetInterpolatedProbe(sample, kLightProbesAll);
}

// Each position has a cell number of its own, which the caller can keep for its next call. All
// four arrays must hold `count` elements.
void CalculateMany(const LightProbeContext& context, const Vector3f* positions, int32_t* cells,
                   SphericalHarmonicsL2* light, Vector4f* occlusion, int32_t count)
{
    for (int32_t i = 0; i < count; ++i)
        context.CalculateInterpolatedLightAndOcclusionProbe(positions[i], cells[i], light[i], occlusion[i]);
}

/// Either array may be missing.
void CalculateForArrays(std::span<const Vector3f> positions, int32_t count, std::span<SphericalHarmonicsL2> light,
                        std::span<Vector4f> occlusion)
{
    LightProbeContext context;
    context.Init();
    // One cell number is passed along from position to position, unlike in CalculateMany.
    int32_t cell = -1;
    // The shorter of the array and the count ends the loop, and a count below 1 does nothing. The
    // results go through locals because the output arrays may be shorter too: with 5 positions, a
    // count of 3 and room for 2 lights, three are calculated and two stored.
    for (size_t i = 0; i < positions.size() && int32_t(i) < count; ++i)
    {
        SphericalHarmonicsL2 lightHere;
        Vector4f occlusionHere;
        context.CalculateInterpolatedLightAndOcclusionProbe(positions[i], cell, lightHere, occlusionHere);
        if (i < light.size())
            light[i] = lightHere;
        if (i < occlusion.size())
            occlusion[i] = occlusionHere;
    }
}

// The caller owns the context and has to hand it to Destroy, which frees it under the same memory
// label.
LightProbeContext* Create()
{
    auto* const context = NewWithLabel<LightProbeContext>(kMemGI);
    context->Init();
    return context;
}

void CalculateInterpolatedLightAndOcclusionProbe(LightProbeContext* context, const Vector3f& position, int32_t& cell,
                                                 SphericalHarmonicsL2& light, Vector4f& occlusion)
{
    // Without a context the cell, light and occlusion keep the values they had.
    if (context)
        CalculateMany(*context, &position, &cell, &light, &occlusion, 1);
}

void CalculateInterpolatedLightAndOcclusionProbes(LightProbeContext* context, const Vector3f* positions, int32_t* cells,
                                                  SphericalHarmonicsL2* light, Vector4f* occlusion, int32_t count)
{
    if (context)
        CalculateMany(*context, positions, cells, light, occlusion, count);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(LIGHT_PROBES "::Tetrahedralize", [] { TetrahedralizeCurrentLightProbes(false); });
        BindInternalCall(LIGHT_PROBES "::TetrahedralizeAsync", [] { TetrahedralizeCurrentLightProbes(true); });
        BindInternalCall<&GetInterpolatedProbe>(LIGHT_PROBES "::GetInterpolatedProbe_Injected");
        BindInternalCall<&AreLightProbesAllowed>(LIGHT_PROBES "::AreLightProbesAllowed");
        BindInternalCall<&CalculateForArrays>(LIGHT_PROBES "::CalculateInterpolatedLightAndOcclusionProbes_Internal");
        BindProperty<[](const LightProbes& self) { return GetData(self).m_Positions; }>(LIGHT_PROBES, "positions");
        BindProperty<&GetCoefficients, &SetCoefficients>(LIGHT_PROBES, "bakedProbes");
        BindProperty<[](const LightProbes& self) { return int32_t(GetData(self).GetProbeCount()); }>(LIGHT_PROBES,
                                                                                                     "count");
        BindProperty<[](const LightProbes& self) {
            return int32_t(GetData(self).m_Tetrahedralization.m_Tetrahedra.size());
        }>(LIGHT_PROBES, "cellCount");
        // Needs no asset: it counts the shared probes, whichever scene is active.
        BindInternalCall(LIGHT_PROBES "::GetCount",
                         [] { return int32_t(GetCurrentLightProbes().GetSharedData().data.GetProbeCount()); });

        BindInternalCall<&Create>(QUERY "::Create");
        BindInternalCall(QUERY "::Destroy", [](LightProbeContext* context) { DeleteWithLabel(context, kMemGI); });
        BindInternalCall<&CalculateInterpolatedLightAndOcclusionProbe>(
            QUERY "::CalculateInterpolatedLightAndOcclusionProbe_Injected");
        BindInternalCall<&CalculateInterpolatedLightAndOcclusionProbes>(
            QUERY "::CalculateInterpolatedLightAndOcclusionProbes");
    });
} // namespace
