/*
 * Draws what a light sees into a temporary texture, part by part: the faces of a cube for a point
 * light, cascades side by side in one map for a directional one. Render waits until the casters
 * are prepared, adds those of terrains, clears the target and hands each usable part to DrawPart,
 * which sets matrices, viewport and bias and starts the jobs that draw. The jobs read the bias
 * from the device's built-in constants, so it has to be there before they start. They choose their
 * casters by the bits in m_PartsOfNodes, which AddTerrains extends.
 */
#include "Runtime/Camera/Batches/NodePassDrawer.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/DeviceJobs.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Billboards/BillboardCamera.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Shadows/ShadowKeywords.h"
#include "Runtime/Lighting/Shadows/ShadowMap.h"
#include "Runtime/Modules/TerrainModuleInterface.h"

#include <algorithm>
#include <optional>

static ProfilerMarker s_RenderShadowMap("Shadows.RenderShadowMap", kProfilerRender);
static ProfilerMarker s_RenderJob("Shadows.RenderJob", kProfilerRender);
static ProfilerMarker s_RenderDirectional("Shadows.RenderJobDir", kProfilerRender);
static ProfilerMarker s_RenderPoint("Shadows.RenderJobPoint", kProfilerRender);
static ProfilerMarker s_RenderSpot("Shadows.RenderJobSpot", kProfilerRender);

/// Draws some of the casters into one part of the map.
struct ShadowCasterJob final : NodePassJob
{
    ShadowCasterJob(uint32_t firstPass, uint32_t endPass, uint32_t inPart, const GlobalShaderProperties& source)
        : NodePassJob(firstPass, endPass, source), part(inPart)
    {
    }

    static void Run(SharedObject* jobObject, SharedObject* mapObject)
    {
        auto& job = static_cast<ShadowCasterJob&>(*jobObject);
        GfxDevice& device = *GetGfxDevice();
        const DeviceSample sample(device, s_RenderJob);
        const SavedDeviceMatrices matrices(device);
        const bool isWireframe = device.GetWireframe();
        // Depths drawn as wireframe would have holes, so the mode is off for the casters and comes
        // back at the end of the job.
        device.SetWireframe(false);
        const auto& map = static_cast<const ShadowMap&>(*mapObject);
        const int32_t type = map.m_Light->m_Type;
        const ProfilerMarker::AutoSample sampleOfType(type == kLightDirectional ? s_RenderDirectional
                                                      : type == kLightPoint     ? s_RenderPoint
                                                                                : s_RenderSpot);
        job.Draw(device, map);
        device.SetWireframe(isWireframe);
    }

    void Draw(GfxDevice& device, const ShadowMap& map)
    {
        // Lines and trails are flat: they have no normals along which they could shrink.
        BuiltinShaderParams& constants = device.GetBuiltinParams();
        // SetLightConstants or DrawPart must have stored this on the device before the job starts.
        // The shift along the normals is in z; lamps have 0 there anyway, so both vectors are
        // equal for them.
        const Vector4f fullBias = constants.vectors[kShaderVecLightShadowBias];
        const Vector4f flatBias(fullBias.x, fullBias.y, 0, fullBias.w);
        // Soft shadows are read farther around a place. Those of suns have a greater bias along the normals for that.
        const LightState& light = *map.m_Light;
        const bool isLampSoft = light.m_Type != kLightDirectional && light.m_Shadows.m_Type == kShadowSoft;
        device.SetGlobalDepthBias(1, isLampSoft && AreSoftShadowsEnabled() ? 2 : 1);
        uint32_t count = 0;
        {
            // The drawer's life ends with this block, before bias and cull mode are reset below,
            // so nothing that it does meets the reset state.
            NodePassDrawer drawer(device, map.m_Nodes, properties);
            for (uint32_t i = first; i < end; ++i)
            {
                const NodePass& pass = map.m_Passes[i];
                // Each node has a byte with one bit per part. With 5, binary 101, it is drawn into
                // parts 0 and 2; for part 1, 5 >> 1 is 2, whose lowest bit is 0, and it is
                // skipped.
                if ((map.m_PartsOfNodes[map.GetPlace(pass.node)] >> part & 1) == 0)
                    continue;
                ++count;
                const RenderNode& node = map.m_Nodes.GetNode(pass.node);
                const RendererType type = RendererType(node.flags.type);
                const bool isFlat = type == kRendererTrail || type == kRendererLine || type == kRendererParticleSystem;
                const bool isTwoSided = node.flags.shadowCastingMode == kShadowCastingTwoSided;
                // The number holds both flags on which the callback depends, from 0 to 3: a trail
                // with two sides has 3. Any further state that the callback sets needs a bit of
                // its own here.
                drawer.Draw(pass.GetMaterialPass(), {.value = uint32_t(isTwoSided) << 1 | uint32_t(isFlat)},
                            [&]
                            {
                                constants.SetVector(kShaderVecLightShadowBias, isFlat ? flatBias : fullBias);
                                device.SetForceCullMode(isTwoSided ? kCullOff : kCullUnknown);
                            });
            }
        }
        device.AddShadowCasterStat(count);
        // The last caster may have been a flat one. The next job on this device takes its full
        // bias from this constant and would lose the shift along the normals.
        constants.SetVector(kShaderVecLightShadowBias, fullBias);
        device.SetForceCullMode(kCullUnknown);
        device.SetGlobalDepthBias(0, 0);
    }

    const uint32_t part;
};

// --- The map ---

RenderTexture* ShadowMap::GetTempTexture() const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isPoint = m_Light->m_Type == kLightPoint;
    RenderTextureDesc desc;
    desc.width = m_Width;
    desc.height = m_Height;
    desc.colorFormat = kFormatNone;
    desc.depthStencilFormat = GetShadowMapDepthFormat();
    desc.dimension = isPoint ? kTexDimCube : kTexDim2D;
    desc.shadowSamplingMode =
        caps.m_HasRenderTextureShadowSampling ? kShadowSamplingCompareDepths : kShadowSamplingNone;
    if (isPoint && !caps.m_HasDepthCubeMaps)
    {
        // The first that can be drawn to wins, so the 16-bit format is the last resort. With none
        // of them there is no map, and Render returns null.
        constexpr GraphicsFormat kDistanceFormats[] = {kFormatR32_SFloat, kFormatRG32_SFloat, kFormatR16_SFloat};
        const auto* const format = std::ranges::find_if(kDistanceFormats, [&caps](GraphicsFormat each)
                                                        { return caps.IsFormatSupported(each, kUsageRender); });
        if (format == std::end(kDistanceFormats))
            return nullptr;
        desc.colorFormat = *format;
    }
    RenderTexture* const texture = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (!texture)
        return nullptr;
    texture->SetName("Shadowmap");
    const bool isSmooth = GetGraphicsSettings().GetCurrentTierSettings().useCascadedShadowMaps ||
                          m_Light->m_Shadows.m_Type == kShadowSoft;
    // Smoothing suits maps whose reads compare depths, as it then mixes results of comparisons.
    // Otherwise it would mix the depths themselves and yield places where there is no surface.
    texture->SetFilterMode(caps.m_HasRenderTextureShadowSampling && isSmooth ? kTexFilterBilinear : kTexFilterPoint);
    if (texture->Create())
        return texture;
    RenderBufferManager::Get()->ReleaseTempBuffer(texture);
    return nullptr;
}

// With x and y of the result, -x + y / d is the depth at the distance d: 0 at the near plane and 1
// at the far one, which is 1% beyond the range. For a range of 10 and a near plane at 0.1, x is
// -1.01 and y is -0.101; d = 10.1 gives 1.01 - 0.01 = 1.
Vector4f GetPointLightProjectionParams(const LightState& light)
{
    const float zNear = GetShadowNearPlane(light), zFar = 1.01F * light.GetRange();
    return Vector4f(zFar / (zNear - zFar), zNear * zFar / (zNear - zFar), light.m_Shadows.m_Bias, 0.97F);
}

/// Returns how much farther away a spotlight's map has things, so that lit places don't take their own surface, whose
/// texels may be large, for something that shades them. Shaders for lamps that shine all around have a bias of their
/// own.
static float GetRecession(const LightState& light, int32_t mapSize)
{
    constexpr float kTexelsPerBias = 30;
    // The width of a texel at a distance of 1. A cone of 90 degrees has 1 in the matrix, so 512
    // texels give 2 / 512 = 0.0039; a bias of 0.05 then makes 0.05 * 30 * 0.0039 = 0.0059.
    const float texelSize = 2 / (GetSpotShadowProjection(light).projection.Get(0, 0) * float(mapSize));
    return std::min(light.m_Shadows.m_Bias * kTexelsPerBias * texelSize, 1.0F);
}

void ShadowMap::SetLightConstants(BuiltinShaderParams& constants) const
{
    const LightState& light = *m_Light;
    const Vector3f position = light.GetPosition();
    const float bias = light.m_Shadows.m_Bias * (GetGraphicsCaps().m_UVStartsAtBottom ? 2 : 1);
    // Suns get a direction, marked by w = 0, and no bias yet: that depends on the size of a
    // cascade's texels, so DrawPart sets it for each part.
    if (light.m_Type == kLightDirectional)
    {
        constants.SetVector(kShaderVecWorldSpaceLightPos0, Vector4f(-light.localToWorld.GetAxis(2), 0));
        return;
    }
    constants.SetVector(kShaderVecWorldSpaceLightPos0, Vector4f(position, 1));
    // With a reversed buffer, farther things have smaller depths, so the bias has to be negative
    // to push them away. Point lights keep the positive sign.
    const bool isReversed = light.m_Type != kLightPoint && GetGraphicsCaps().m_UsesReversedZBuffer;
    const bool isPoint = light.m_Type == kLightPoint;
    constants.SetVector(kShaderVecLightShadowBias,
                        Vector4f(isReversed ? -bias : bias, 0, 0, isPoint ? 0 : GetRecession(light, m_Width)));
    if (isPoint)
    {
        constants.SetVector(kShaderVecLightPositionRange, Vector4f(position, 1 / light.GetRange()));
        constants.SetVector(kShaderVecLightProjectionParams, GetPointLightProjectionParams(light));
    }
}

/// The bits of a part of the map, or of all of them, by which scripts choose when command buffers run.
static uint32_t GetCommandBufferPasses(const LightState& light, std::optional<uint32_t> part = {})
{
    constexpr uint32_t kSides = 0x3F, kCascades = 0x3C0, kOther = 0x400;
    if (light.m_Type != kLightPoint && light.m_Type != kLightDirectional)
        return kOther;
    const uint32_t all = light.m_Type == kLightPoint ? kSides : kCascades;
    // all & -all is the lowest bit of the group, which the part then shifts: for cascades it is
    // 0x40, so cascade 2 has 0x100. Other lights have a single bit, whatever the part.
    return part ? (all & -all) << *part : all;
}

void ShadowMap::DrawPart(uint32_t part, GlobalShaderProperties& shaderContext)
{
    constexpr uint32_t kCastersPerJob = 128;
    GfxDevice& device = *GetGfxDevice();
    const ShadowProjection& projection = m_Parts[part];
    const LightState& light = *m_Light;
    const bool isPoint = light.m_Type == kLightPoint;
    // The matrices come first: the frustum planes are made from them, and the bias of suns below
    // reads the projection back from the device, in the form that the device uses.
    device.SetProjectionMatrix(projection.projection);
    device.SetViewMatrix(projection.view);
    UpdateDeviceFrustumPlanes(device);
    if (light.m_Type == kLightDirectional)
    {
        // Soft shadows are read from all around a place: it needs more bias so as not to shadow itself.
        constexpr float kSoftBiasScale = 3.65F;
        const bool isCollectedSoftly = light.m_Shadows.m_Type == kShadowSoft && AreSoftShadowsEnabled() &&
                                       GetGraphicsSettings().GetCurrentTierSettings().useCascadedShadowMaps;
        const float depthScale = device.GetBuiltinParams().matrices[kShaderMatMatrixProjection].Get(2, 2);
        // Shifts by a share of the larger side of a texel, since coarse texels shade their own
        // surface more. A normal bias of 0.4 with texels of 0.05 gives 0.02, or 0.073 if collected
        // softly.
        const float normalBias = light.m_Shadows.m_NormalBias * (isCollectedSoftly ? kSoftBiasScale : 1) *
                                 std::max(projection.texelSize.x, projection.texelSize.y);
        // The element (2, 2) of an orthographic projection is the change of depth per unit of
        // distance. It turns the bias into a depth and brings the right sign with it, so reversed
        // buffers need no case of their own.
        device.GetBuiltinParams().SetVector(kShaderVecLightShadowBias,
                                            Vector4f(-light.m_Shadows.m_Bias * depthScale, 1, normalBias, 0));
    }
    device.SetViewport(projection.viewport);
    const bool hasBorder = light.m_Type == kLightDirectional && m_CascadeCount == 1;
    // Leaves a frame of one texel as it was cleared, so that reads clamped to the map's edge find
    // nothing there. The corner (1, 1) fits because a single cascade starts at the map's corner.
    if (hasBorder) // beyond which there is no shadow
        device.SetScissorRect({1, 1, projection.viewport.width - 2, projection.viewport.height - 2});

    const uint32_t commandBufferPass = GetCommandBufferPasses(light, part);
    m_Light->ExecuteCommandBuffers(kBeforeShadowMapPass, commandBufferPass);
    SetBillboardCameraParams(shaderContext, device.GetBuiltinParams(), isPoint, projection.view, light.GetPosition());
    RunDeviceJobs<ShadowCasterJob>(uint32_t(m_Passes.size()), kCastersPerJob, *this, part, shaderContext);
    m_Light->ExecuteCommandBuffers(kAfterShadowMapPass, commandBufferPass);
    if (hasBorder)
        device.DisableScissor();
}

void ShadowMap::AddTerrains()
{
    TerrainModuleInterface* const terrains = GetTerrainModuleInterface();
    if (!terrains || !m_Terrains)
        return;
    const uint32_t count = m_Nodes.GetNodeCount();
    for (int part = 0; part < m_PartCount; ++part)
    {
        if (m_Light->m_Type == kLightPoint || m_Splits[part].isEnabled)
        {
            Plane planes[6];
            ExtractProjectionPlanes(m_Parts[part].projection * m_Parts[part].view, planes);
            planes[4] = planes[5]; // what stands before the near one throws shadows, too
            terrains->AddShadowCasters(*m_Terrains, m_TerrainCasters, planes, m_Nodes);
        }
        // resize fills just the new places, so nodes that this round has added get the bit of this
        // part alone. If 10 places exist and part 0 adds 3 nodes, places 10 to 12 get 1; 2 more
        // from part 1 get 2. A patch in several parts is thus there several times.
        m_PartsOfNodes.resize(m_SharedCount + m_Nodes.GetNodeCount(), uint8_t(1 << part));
    }
    if (m_Nodes.GetNodeCount() == count)
        return;
    // The list of passes was made without the nodes of terrains, and the jobs go through passes,
    // not nodes.
    FindPasses();
}

RenderTexture* ShadowMap::Render(GlobalShaderProperties& shaderContext)
{
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_RenderShadowMap);
    RenderTexture* const texture = GetTempTexture();
    // Waits even if there is no texture, so that the work behind the fence is over whenever this
    // returns. AddTerrains changes nodes and has to come after it, too.
    SyncFence(m_Prepared);
    if (!texture)
        return nullptr;

    AddTerrains();
    const SinglePassStereoPause pause(device, shaderContext);
    const bool isPoint = m_Light->m_Type == kLightPoint;
    const bool hadBackfaceMode = device.GetUserBackfaceMode();
    device.SetUserBackfaceMode(isPoint); // a cube's faces are drawn as seen from outside
    for (int part = 0; part < m_PartCount; ++part)
    {
        // Each face of a cube is a target of its own. Cascades share one, which must be cleared
        // just once, or each would wipe out those before it.
        if (isPoint || part == 0)
        {
            constexpr int32_t kNoFace = -1;
            RenderTexture::SetActive(texture, 0, isPoint ? part : kNoFace);
            device.SetViewport({0, 0, m_Width, m_Height});
            // White and a depth of 1 both mean the farthest place, so a texel without casters
            // shades nothing, whether the map holds depths or distances in a color.
            device.Clear(kGfxClearAll, ColorRGBAf::kWhite, 1, 0);
            SetLightConstants(device.GetBuiltinParams());
        }
        if (part == 0)
            m_Light->ExecuteCommandBuffers(kBeforeShadowMap, GetCommandBufferPasses(*m_Light));
        // A cascade that isn't enabled keeps its cleared texels and hence has no shadows.
        if (isPoint || m_Splits[part].isEnabled)
            DrawPart(uint32_t(part), shaderContext);
    }
    device.SetUserBackfaceMode(hadBackfaceMode);
    m_Light->ExecuteCommandBuffers(kAfterShadowMap, GetCommandBufferPasses(*m_Light));
    // Without this, shadows that a scripted render pipeline draws would get the bias, too.
    device.GetBuiltinParams().SetVector(kShaderVecLightShadowBias, Vector4f(0, 0, 0, 0));
    return texture;
}
