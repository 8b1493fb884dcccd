/*
 * Fills the constant block of one object after the other and lists the textures that change
 * between them. BeginPass keeps the groups that the shader's layout has and the settings ask for;
 * FillPerDrawBlock then writes each of them at its offset. BeginPass has to come first, since the
 * block size, the offsets and the texture slots are the pass's. Probe volumes, default reflections
 * and bound textures are remembered from object to object, so the order of the objects decides how
 * much work is saved. InvertObjectMatrix serves the matrices of both the transform and the motion.
 */
#include "Runtime/ScriptableRendering/Batches/PerDrawBlockWriter.h"

#include "Runtime/Lighting/DefaultLightProbe.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/JacobiSVD3x3.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

static constexpr uint32_t kVectorSize = 16, kHalfVectorSize = 8;
// In the group of the transform
static constexpr uint32_t kLODFadeOffset = 2 * sizeof(Matrix4x4f), kRendererIDOffset = kLODFadeOffset + 8;

// Takes the matrix as affine: the inverse is found for the upper 3x3 part, and the translation
// follows from it. The matrix is read completely before anything is stored, so both arguments may
// be the same object.
void InvertObjectMatrix(const Matrix4x4f& matrix, Matrix4x4f& inverse)
{
    constexpr float kNothing = 1e-30F, kFlat = 1e-6F, kTiniest = 1e-37F, kLargest = 1e37F;
    const Float4 x = LoadFloat4(matrix.m_Data), y = LoadFloat4(matrix.m_Data + 4), z = LoadFloat4(matrix.m_Data + 8);
    // Multiplying first and rotating the result once saves a swizzle. The fourth component cancels
    // to 0, as both products there are the same.
    const auto cross = [](Float4 a, Float4 b)
    { return Swizzle<1, 2, 0, 3>(a * Swizzle<1, 2, 0, 3>(b) - Swizzle<1, 2, 0, 3>(a) * b); };
    const auto sum = [](Float4 v) { return v[0] + v[1] + v[2]; };
    // The mean squared length of the three columns: 4 for an object scaled by 2 along every axis.
    const float squaredScale = sum(x * x + y * y + z * z) / 3;
    const Float4 yz = cross(y, z);
    const float determinant = sum(x * yz);
    const float size = std::abs(determinant);
    const double squaredVolume = double(squaredScale) * squaredScale * squaredScale;
    // Flat means that the volume is at most a millionth of what an even scale of the same size
    // would give. Both sides are squared to spare a root, and in double, since a scale of 1e7
    // already gives 1e42, beyond float. Scales of (1, 1, 1e-7) give 1e-14 against about 3e-13,
    // which is flat; (1, 1, 0.001) gives 1e-6, which isn't.
    const bool isFlat = double(size) * size <= kFlat * kFlat * squaredVolume;

    Float4 column0, column1, column2;
    // The limits keep the reciprocal of the determinant finite. A matrix that is well shaped but
    // tiny takes the other branch, too: a scale of 1e-13 along each axis has a determinant of
    // 1e-39.
    if (size > kTiniest && size < kLargest && !isFlat)
    {
        const float factor = 1 / determinant;
        // The cross products of the columns, divided by the determinant, are the rows of the
        // inverse. The shuffles below transpose them into columns with 0 as the fourth component.
        const Float4 row0 = yz * factor, row1 = cross(z, x) * factor, row2 = cross(x, y) * factor;
        const Float4 zero = {}, xy01 = Shuffle<0, 4, 1, 5>(row0, row1), xy2 = Shuffle<0, 4, 1, 5>(row2, zero);
        column0 = Shuffle<0, 1, 4, 5>(xy01, xy2);
        column1 = Shuffle<2, 3, 6, 7>(xy01, xy2);
        column2 = Shuffle<0, 1, 4, 5>(Shuffle<2, 6, 2, 6>(row0, row1), Shuffle<2, 4, 2, 4>(row2, zero));
    }
    else
    {
        // Works on a copy, since the caller's matrix must stay as it is. If this succeeds, the
        // copy is inverted in its place.
        if (Matrix4x4f deep = matrix; RestoreDepth(deep))
            return InvertObjectMatrix(deep, inverse);
        // The columns are brought near length 1 before the decomposition. As the inverse of s * A
        // is the inverse of A divided by s, the result is divided by the same scale again. A
        // matrix of zeros uses 1, which avoids a division by zero.
        const float scale = squaredScale > kNothing ? std::sqrt(squaredScale) : 1;
        float columns[12];
        StoreFloat4(columns, x / scale);
        StoreFloat4(columns + 4, y / scale);
        StoreFloat4(columns + 8, z / scale);
        PseudoInverse3x3(columns, columns);
        column0 = LoadFloat3(columns) / scale;
        column1 = LoadFloat3(columns + 4) / scale;
        column2 = LoadFloat3(columns + 8) / scale;
    }
    const float* const place = matrix.m_Data + 12;
    // The inverse moves back by the translation, seen through the inverted 3x3 part: a scale of 2
    // at (10, 0, 0) gives (-5, 0, 0).
    Float4 column3 = -(column0 * place[0] + column1 * place[1] + column2 * place[2]);
    column3[3] = 1;
    StoreFloat4(inverse.m_Data, column0);
    StoreFloat4(inverse.m_Data + 4, column1);
    StoreFloat4(inverse.m_Data + 8, column2);
    StoreFloat4(inverse.m_Data + 12, column3);
}

PerDrawBlockWriter::PerDrawBlockWriter(const Source& source) : m_Source(source)
{
    // GetWantedGroups tests the same two bits for kPerDrawLights, so m_Lights has a value whenever
    // that group is written. Without settings nothing counts as asked for, and the scene may be
    // null; with settings it is needed.
    if (IsAsked(kPerObjectLightData | kPerObjectLightIndices))
        m_Lights.emplace(*source.scene, *source.settings);
    if (IsAsked(kPerObjectLightProbe))
        source.scene->lightProbes.GetAmbientProbe().GetShaderConstants(m_AmbientProbe);
}

/// Leaves out the groups that nobody asks for.
static uint32_t GetWantedGroups(const RendererDrawingSettings* settings)
{
    constexpr uint32_t kAlways = 1 << kPerDrawTransform | 1 << kPerDrawRenderingLayer;
    if (!settings)
        return kAlways;
    const uint32_t data = settings->perObjectData;
    const auto group = [data](uint32_t dataForGroup, uint32_t groups) { return data & dataForGroup ? groups : 0; };
    // Lightmaps and bounds are wanted as soon as there are settings, whether or not the data asks
    // for lightmaps. WriteLightmaps then fills its group with zeros.
    return kAlways | 1 << kPerDrawLightmaps | 1 << kPerDrawBounds |
           group(kPerObjectLightProbe, 1 << kPerDrawLightProbe) |
           group(kPerObjectProbeVolume, 1 << kPerDrawProbeVolume) |
           group(kPerObjectMotionVectors, 1 << kPerDrawMotion) |
           group(kPerObjectLightData | kPerObjectLightIndices, 1 << kPerDrawLights) |
           group(kPerObjectProbeOcclusion, 1 << kPerDrawProbeOcclusion) |
           group(kPerObjectReflectionProbes, 1 << kPerDrawReflection0 | 1 << kPerDrawReflection1 |
                                                 1 << kPerDrawReflectionBox0 | 1 << kPerDrawReflectionBox1);
}

void PerDrawBlockWriter::BeginPass(const PerDrawLayout& layout, const BatchBindings& bindings)
{
    m_Layout = &layout;
    m_Bindings = &bindings;
    m_Groups = layout.GetGroupMask() & GetWantedGroups(m_Source.settings);
    const uint32_t size = layout.GetRequiredSize(m_Groups);
    // Blocks lie one behind the other, so each ends on a whole vector: 200 bytes become 208.
    m_BlockSize = RoundUp(size, kVectorSize);
    int32_t used = 0;
    for (uint32_t group = 0; group < kPerDrawGroupCount; ++group)
        used += Wants(PerDrawGroup(group)) ? layout.groups[group].size : 0;
    // If the sizes of the wanted groups don't add up to the block, some bytes belong to none of
    // them. These are cleared for each object, as AreEqual compares raw bytes and would trip over
    // leftovers.
    m_HasGaps = uint32_t(used) != m_BlockSize;
    const auto isRead = [&](PerDrawTexture texture) { return bindings.perDrawTextures[texture].textureSlot >= 0; };
    // A shader may sample a reflection cube without reading its constants, so either is reason
    // enough to work the probes out.
    m_ReadsReflections = IsAsked(kPerObjectReflectionProbes) &&
                         ((m_Groups & (1 << kPerDrawReflection0 | 1 << kPerDrawReflection1 |
                                       1 << kPerDrawReflectionBox0 | 1 << kPerDrawReflectionBox1)) != 0 ||
                          isRead(kPerDrawReflectionCube0) || isRead(kPerDrawReflectionCube1));
    // The slots of another pass are different ones. An empty optional equals no texture, so the
    // first object of the pass writes each texture that it binds.
    std::ranges::fill(m_BoundTextures, std::nullopt);
}

static void WriteHalves(const Vector4f* vectors, size_t count, uint8_t* destination)
{
    for (size_t i = 0; i < count * 4; ++i)
    {
        // The floats count through all vectors: number 5 is component 1 of vector 1 and goes to
        // byte 10.
        const uint16_t half = FloatToHalf(vectors[i / 4][int(i % 4)]);
        memcpy(destination + i * sizeof(half), &half, sizeof(half));
    }
}

/// All of such a group may be half.
template <size_t kCount>
void PerDrawBlockWriter::WriteVectors(PerDrawGroup group, const Vector4f* vectors)
{
    // The size in the layout tells the format. Two vectors take 32 bytes as floats; with another
    // size they are written as halves, in 16 bytes.
    const PerDrawLayout::Group& place = m_Layout->groups[group];
    if (place.size == int32_t(kCount * kVectorSize))
        memcpy(m_Block + place.offset, vectors, kCount * kVectorSize);
    else
        WriteHalves(vectors, kCount, m_Block + place.offset);
}

GfxTextureParam* PerDrawBlockWriter::FillPerDrawBlock(const RenderNode& node, uint32_t nodeIndex,
                                                      LightProbeMode probeMode, uint8_t* block,
                                                      GfxTextureParam* textures)
{
    m_Block = block;
    m_Textures = textures;
    if (m_HasGaps)
        memset(block, 0, m_BlockSize);
    if (Wants(kPerDrawTransform))
        WriteTransform(node);
    if (Wants(kPerDrawRenderingLayer))
    {
        // The bits of the mask are kept as they are. Converting the number to float would round
        // masks with more than 24 significant bits.
        const Vector4f layer(std::bit_cast<float>(node.renderingLayerMask), 0, 0, 0);
        WriteVectors<1>(kPerDrawRenderingLayer, &layer);
    }
    // Everything below reads the scene, which shadows don't have.
    if (!m_Source.scene)
        return m_Textures;
    if (IsAsked(kPerObjectShadowMask))
        Bind(kPerDrawShadowMask, GetShadowMaskTexture(*m_Source.scene->lightmaps, node.lightmapIndex));
    WriteLightmaps(node);
    WriteLightProbes(node, probeMode);
    if (Wants(kPerDrawMotion))
        WriteMotion(node);
    if (Wants(kPerDrawLights))
    {
        // The result doesn't matter here: the block is written afresh for every object, and the
        // constants remain valid when the lights are the same.
        m_Lights->Update(node, nodeIndex);
        WriteVectors<ObjectLights::kVectorCount>(kPerDrawLights, m_Lights->GetConstants());
    }
    if (m_ReadsReflections)
        WriteReflectionProbes(node, nodeIndex);
    if (Wants(kPerDrawBounds))
    {
        const AABB& bounds = node.worldBounds;
        const Vector4f vectors[] = {Vector4f(bounds.GetMin(), 0), Vector4f(bounds.GetMax(), 0)};
        WriteVectors<2>(kPerDrawBounds, vectors);
    }
    return m_Textures;
}

bool PerDrawBlockWriter::AreEqual(const uint8_t* block, const uint8_t* other) const
{
    struct Range
    {
        uint32_t begin, end;
    };
    // A range that isn't wanted stays empty at 0, and the swap below puts the earlier one first.
    // With the number at 136 to 140 and bounds at 256 to 288 in a block of 288 bytes, the bytes 0
    // to 136 and 140 to 256 are compared. Without bounds it is 0 to 136 and 140 to the end.
    Range number = {}, bounds = {};
    if (Wants(kPerDrawTransform))
    {
        const uint32_t begin = uint32_t(m_Layout->groups[kPerDrawTransform].offset) + kRendererIDOffset;
        number = {begin, begin + uint32_t(sizeof(int32_t))};
    }
    if (Wants(kPerDrawBounds))
    {
        const PerDrawLayout::Group& group = m_Layout->groups[kPerDrawBounds];
        bounds = {uint32_t(group.offset), uint32_t(group.offset + group.size)};
    }
    if (bounds.begin < number.begin)
        std::swap(bounds, number);
    const auto isSame = [&](uint32_t begin, uint32_t end)
    { return memcmp(block + begin, other + begin, end - begin) == 0; };
    return isSame(0, number.begin) && isSame(number.end, bounds.begin) && isSame(bounds.end, m_BlockSize);
}

// --- The groups ---

void PerDrawBlockWriter::WriteTransform(const RenderNode& node)
{
    uint8_t* const destination = m_Block + m_Layout->groups[kPerDrawTransform].offset;
    auto* const matrices = reinterpret_cast<Matrix4x4f*>(destination); // to the world, and back
    matrices[0] = node.worldMatrix;
    InvertObjectMatrix(node.worldMatrix, matrices[1]);
    const Vector4f fade = GetLODFadeVector(node.lodFade, node.lodFadeMode);
    // The ID takes the place of the third fade component, at kRendererIDOffset, where AreEqual
    // skips it. Its bits are copied, not its value converted.
    const Float4 fadeAndID = {fade.x, fade.y, std::bit_cast<float>(node.rendererID), fade.w};
    memcpy(destination + kLODFadeOffset, &fadeAndID, sizeof(fadeAndID));

    const float sign = (node.transformType & kTransformTypeNegativeScale) != 0 ? -1.0F : 1.0F;
    uint8_t* const params = destination + kLODFadeOffset + kVectorSize;
    // Only this last vector shrinks with halves. The matrices, the fade and the ID before it are
    // full floats in both layouts, so the offsets up to here don't change.
    if (m_Layout->usesHalf)
    {
        const uint16_t halves[4] = {0, 0, 0, FloatToHalf(sign)};
        static_assert(sizeof(halves) == kHalfVectorSize);
        memcpy(params, halves, sizeof(halves));
    }
    else
    {
        const float floats[4] = {0, 0, 0, sign};
        memcpy(params, floats, sizeof(floats));
    }
}

void PerDrawBlockWriter::WriteLightmaps(const RenderNode& node)
{
    // The textures may be asked for although the shader doesn't read the scale and offset, and the
    // other way round, so only the absence of both ends it here.
    if (!Wants(kPerDrawLightmaps) && !IsAsked(kPerObjectLightmaps))
        return;
    Vector4f placed[kLightmapKindCount] = {Vector4f(0, 0, 0, 0), Vector4f(0, 0, 0, 0)};
    const bool isBaked = node.HasLightmap(kStaticLightmap), isRealtime = node.HasLightmap(kDynamicLightmap);
    if (IsAsked(kPerObjectLightmaps) && (isBaked || isRealtime))
    {
        // The texture coordinates of static batches lead to their place in the lightmap already.
        const bool isMoved = node.staticBatchSubMeshCount == 0;
        for (int kind = 0; kind < kLightmapKindCount; ++kind)
            placed[kind] = isMoved ? node.lightmapScaleOffset[kind] : Vector4f(1, 1, 0, 0);
        const LightmapState& lightmaps = *m_Source.scene->lightmaps;
        if (isRealtime)
        {
            const LightmapTextureIDs lightmap = lightmaps.GetRealtimeLightmap(node.lightmapIndex[kDynamicLightmap]);
            Bind(kPerDrawDynamicLightmap, lightmap.color);
            if (lightmaps.mode != kLightmapsNonDirectional)
                Bind(kPerDrawDynamicDirectionality, lightmap.directional);
        }
        if (isBaked)
        {
            const LightmapTextureIDs lightmap = lightmaps.GetLightmap(node.lightmapIndex[kStaticLightmap]);
            Bind(kPerDrawLightmap, lightmap.color);
            Bind(kPerDrawLightmapDirectionality, lightmap.directional);
        }
    }
    if (Wants(kPerDrawLightmaps))
        WriteVectors<kLightmapKindCount>(kPerDrawLightmaps, placed);
}

void PerDrawBlockWriter::WriteLightProbes(const RenderNode& node, LightProbeMode mode)
{
    if (!Wants(kPerDrawLightProbe) && !Wants(kPerDrawProbeVolume) && !Wants(kPerDrawProbeOcclusion))
        return;
    const LightProbeContext& probes = m_Source.scene->lightProbes;
    // In the other two modes nothing is interpolated: the objects share either the default probe
    // or the ambient one, which the constructor has prepared.
    const bool hasProbes = mode != kLightProbesLightmapped && mode != kLightProbesAmbient;
    if (Wants(kPerDrawProbeOcclusion))
    {
        const Vector4f occlusion = hasProbes && probes.HasOcclusion() && !node.HasLightmap(kStaticLightmap)
                                       ? probes.GetInterpolatedProbeOcclusion(node.lightProbe)
                                       : Vector4f(1, 1, 1, 1);
        WriteVectors<1>(kPerDrawProbeOcclusion, &occlusion);
    }
    if (Wants(kPerDrawLightProbe))
    {
        ObjectConstants::LightProbeConstants vectors;
        if (hasProbes)
            probes.GetInterpolatedProbe(node.lightProbe, mode).GetShaderConstants(vectors);
        const Vector4f* const shared = mode == kLightProbesLightmapped ? kDefaultLightProbe : m_AmbientProbe;
        WriteVectors<std::size(vectors)>(kPerDrawLightProbe, hasProbes ? vectors : shared);
    }
    if (!Wants(kPerDrawProbeVolume))
        return;
    // Neighbours often lie in the same volume, so its constants are kept until the volume or the
    // mode changes. The optional is tested first, as the initial index and mode could match those
    // of the first object. They depend on the scene alone and stay valid across passes.
    if (!m_ProbeVolume || node.proxyVolume != m_ProbeVolumeIndex || mode != m_ProbeVolumeMode)
        m_ProbeVolume.emplace(m_Source.scene->probeVolumes, m_ProbeVolumeIndex = node.proxyVolume,
                              m_ProbeVolumeMode = mode);
    Bind(kPerDrawProbeVolumeTexture, m_ProbeVolume->light);
    // The copy below starts at params and runs over the members behind it. This makes sure that
    // they are seven vectors and that the texture comes after them.
    static_assert(offsetof(ProbeVolumeConstants, light) == 7 * kVectorSize);
    WriteVectors<7>(kPerDrawProbeVolume, &m_ProbeVolume->params);
}

void PerDrawBlockWriter::WriteReflectionProbes(const RenderNode& node, uint32_t nodeIndex)
{
    const SharedRendererScene& scene = *m_Source.scene;
    const std::span<const uint32_t> near = scene.reflectionProbesOfNodes.Get(nodeIndex);
    // Objects without a probe near them share one result: it is worked out for the first of them
    // and kept until an object with probes overwrites it. Objects with probes are blended each
    // time.
    if (!near.empty() || !m_Reflections.areDefaults)
    {
        const ReflectionProbeBlendData probes =
            BlendReflectionProbes(scene.defaultReflection, scene.reflectionProbes, near, node, true);
        for (uint32_t i = 0; i < std::size(probes.samples); ++i)
        {
            m_Reflections.textures[i] = probes.samples[i].texture;
            m_Reflections.constants[i] = ReflectionProbeConstants(probes, i);
        }
        m_Reflections.areDefaults = near.empty();
    }
    for (uint32_t i = 0; i < std::size(m_Reflections.constants); ++i)
    {
        // Counts on the enumerators of the second probe following directly on those of the first.
        const auto decodeValues = PerDrawGroup(kPerDrawReflection0 + i), box = PerDrawGroup(kPerDrawReflectionBox0 + i);
        const ReflectionProbeConstants& probe = m_Reflections.constants[i];
        Bind(PerDrawTexture(kPerDrawReflectionCube0 + i), m_Reflections.textures[i]);
        if (Wants(decodeValues))
            WriteVectors<1>(decodeValues, &probe.decodeValues);
        // Writes three vectors from boxMax on, so the order of the members in
        // ReflectionProbeConstants matters.
        if (Wants(box))
            WriteVectors<3>(box, &probe.boxMax);
    }
}

void PerDrawBlockWriter::WriteMotion(const RenderNode& node)
{
    const MotionConstants motion(node, m_Source.frame);
    uint8_t* const destination = m_Block + m_Layout->groups[kPerDrawMotion].offset;
    auto* const matrices = reinterpret_cast<Matrix4x4f*>(destination); // to the world, and back
    matrices[0] = motion.previousMatrix;
    // The inverse belongs to the previous matrix, not to the current one, and so can't be taken
    // from the transform group.
    InvertObjectMatrix(motion.previousMatrix, matrices[1]);
    memcpy(destination + 2 * sizeof(Matrix4x4f), &motion.params, sizeof(motion.params));
}

void PerDrawBlockWriter::Bind(PerDrawTexture texture, TextureID id)
{
    GfxTextureParam param = m_Bindings->perDrawTextures[texture];
    // A negative slot means that the pass doesn't read the texture. Each texture is bound at most
    // once per object, so the caller's array needs room for kPerDrawTextureCount more entries.
    if (param.textureSlot < 0 || m_BoundTextures[texture] == id)
        return;
    m_BoundTextures[texture] = param.texture = id;
    *m_Textures++ = param;
}
