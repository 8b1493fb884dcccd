/*
 * Works out the constants that tell shaders about the lights and the motion of an object. The main
 * light is chosen once, on construction; Update then compares the lights of a node with those of
 * the node before and rebuilds its vectors only if something differs. Between calls it keeps a
 * view into the scene's light lists, so these must stay in place. MotionConstants stands apart and
 * depends on the node and the frame number alone.
 */
#include "Runtime/ScriptableRendering/Batches/ObjectLights.h"

#include "Runtime/Lighting/Culling/PerObjectLists.h"

#include <algorithm>

ObjectLights::ObjectLights(const SharedRendererScene& scene, const RendererDrawingSettings& settings)
    : m_Scene(scene), m_HasIndices((settings.perObjectData & kPerObjectLightIndices) != 0)
{
    const dynamic_array<ActiveLight>& lights = scene.activeLights.lights;
    // An index from the settings goes first, then light 0 if the scene has a main light. An index
    // past the end leaves m_MainLight null, and then no object counts as lit by it.
    const int32_t index = settings.mainLightIndex >= 0      ? settings.mainLightIndex
                          : scene.activeLights.hasMainLight ? 0
                                                            : -1;
    if (index >= 0 && size_t(index) < lights.size())
        m_MainLight = &lights[index];
}

bool ObjectLights::IsLitByMainLight(uint32_t layer, bool hasLightmap) const
{
    return m_MainLight && !IsLightExcludedFromObject(*m_MainLight, layer, hasLightmap);
}

bool ObjectLights::Update(const RenderNode& node, uint32_t nodeIndex)
{
    constexpr size_t kDirectlyKnown = 8;
    const std::span<const PerObjectLight> lights = m_Scene.lightsOfNodes.Get(nodeIndex);
    const bool isLitByMainLight = IsLitByMainLight(node.layer, node.HasLightmap(kStaticLightmap));
    const auto isSame = [](const PerObjectLight& a, const PerObjectLight& b) { return a.light == b.light; };
    // m_HasLights makes the first call write the constants even for an object without lights,
    // whose empty list would equal the initial one.
    if (m_HasLights && isLitByMainLight == m_IsLitByMainLight &&
        std::ranges::equal(lights, m_Lights, isSame)) // elsewhere in the buffer stands the same
        return false;
    m_HasLights = true;
    m_IsLitByMainLight = isLitByMainLight;
    m_Lights = lights;
    // Three lights from entry 20 on, with the main light, give (20, 3, 1, 0). An empty list gets
    // 0, since its pointer need not lie within the entries.
    const auto start = float(lights.data() - m_Scene.lightsOfNodes.entries.data());
    m_Constants[0] = Vector4f(lights.empty() ? 0 : start, float(lights.size()), isLitByMainLight, 0);
    // Unused places stay 0, which is a light's number too, so only the count tells how many are
    // valid.
    float indices[kDirectlyKnown] = {};
    for (size_t i = 0; m_HasIndices && i < std::min(lights.size(), kDirectlyKnown); ++i)
        indices[i] = float(lights[i].light);
    m_Constants[1] = Vector4f(indices[0], indices[1], indices[2], indices[3]);
    m_Constants[2] = Vector4f(indices[4], indices[5], indices[6], indices[7]);
    return true;
}

// The matrix is a reference into the node, which must therefore outlive this. A previous matrix
// from another frame is out of date; the current one then stands for an object that hasn't moved.
MotionConstants::MotionConstants(const RenderNode& node, uint32_t frame)
    : previousMatrix(node.previousMatrixFrame == frame ? node.previousWorldMatrix : node.worldMatrix)
{
    constexpr float kDepthBias = -0.001F;
    // The bools become 0 or 1: y and w are 1 and 0 for kMotionVectorsCamera, but 0 and 1 for
    // kMotionVectorsForceNone.
    params = Vector4f(node.flags.hasPreviousVertices, node.flags.motionVectorMode != kMotionVectorsForceNone,
                      kDepthBias, node.flags.motionVectorMode != kMotionVectorsCamera);
}
