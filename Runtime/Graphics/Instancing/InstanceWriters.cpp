/*
 * Writes the properties of instances into constant buffer blocks, at the offsets and in the number
 * formats of the layout. Each entry point calls WriteAll, which goes through the layout's entries,
 * joins the members of a built-in group into one Target and passes it to a source: render nodes, a
 * sheet's arrays, runs of matrices or a single array. The source finds the values and hands them
 * to functions that convert them and move the target's place forward. Several writes to one target
 * must therefore cover the instances in order, without gaps.
 */
#include "Runtime/Graphics/Instancing/InstanceWriters.h"

#include "Runtime/Camera/Batches/ObjectConstants.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/InstanceProbeRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/FlatMatrix.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"

#include <algorithm>
#include <bit>
#include <cstring>

static ProfilerMarker s_FillInstanceProperties("Batch.FillInstanceProperties", kProfilerRender);

using Layout = InstancedAttributeLayout;

namespace
{
const Vector4f kZeros[8] = {}; // as many as a pair of matrices has
const Vector4f kOnes(1, 1, 1, 1);

/// A property of all instances, or a group of them that lies together. Every write goes on where the last one ended.
struct Target
{
    const Layout::Entry& entry; ///< the first of the group
    uint32_t components;
    bool isGroup;
    uint8_t* place; ///< of the next instance

    uint32_t GetBuiltin() const { return entry.builtinIndex; }
    bool IsBuiltin(uint32_t first, uint32_t last) const { return GetBuiltin() >= first && GetBuiltin() <= last; }
    bool IsFloat() const { return entry.GetFormat() == Layout::kFloat32; }
    bool IsHalf() const { return entry.GetFormat() == Layout::kFloat16; }
};

// --- Converting numbers ---

struct CopyNumber
{
    uint32_t operator()(uint32_t bits) const { return bits; }
};
struct IntegerToFloat
{
    // The bits are taken as signed first: 0xFFFFFFFF gives -1, not 4294967295.
    float operator()(uint32_t bits) const { return float(int32_t(bits)); }
};
struct FloatToInteger
{
    int32_t operator()(uint32_t bits) const
    {
        const float value = std::bit_cast<float>(bits);
        // C++ leaves this conversion undefined outside the range of int32_t, so the range is
        // tested first. 2147483648.0F is one more than the largest integer, hence the strict
        // comparison. NaN fails the tests and gives INT32_MIN too; 2.9 becomes 2 and -2.9 becomes
        // -2.
        return value >= -2147483648.0F && value < 2147483648.0F ? int32_t(value) : INT32_MIN; // as processors do
    }
};
struct NumberToHalf
{
    uint16_t operator()(uint32_t bits) const { return FloatToHalf(std::bit_cast<float>(bits)); }
};
struct IntegerToHalf
{
    uint16_t operator()(uint32_t bits) const { return FloatToHalf(float(int32_t(bits))); }
};

template <uint32_t kCount, class Convert>
void WriteNumbers(uint8_t* place, const void* value, Convert convert)
{
    // Going through local arrays with memcpy makes no demand on the alignment or type of either
    // address. The output depends on the format: 3 numbers take 12 bytes as floats or integers,
    // and 6 as halves.
    uint32_t bits[kCount];
    memcpy(bits, value, sizeof(bits));
    decltype(convert(0)) converted[kCount];
    for (uint32_t i = 0; i < kCount; ++i)
        converted[i] = convert(bits[i]);
    memcpy(place, converted, sizeof(converted));
}

/// `getValue` tells where an instance has its value. Each kind and number of components has a loop of its own.
template <class Convert, uint32_t... kCounts, class GetValue>
void WriteLoops(Target& target, uint32_t count, const GetValue& getValue, std::integer_sequence<uint32_t, kCounts...>)
{
    // The fold below compares the components with each count in the list and stops at the first
    // match, as `write` returns true. With 3 components only the loop around WriteNumbers<3> runs.
    // A count outside the list writes nothing and leaves the place where it was, so callers have
    // to refuse it before.
    const auto write = [&]<uint32_t kCount>()
    {
        for (uint32_t i = 0; i < count; ++i, target.place += target.entry.size)
            WriteNumbers<kCount>(target.place, getValue(i), Convert());
        return true;
    };
    ((target.components == kCounts && write.template operator()<kCounts>()) || ...);
}

template <class GetValue>
void WriteEach(Target& target, uint32_t count, bool isInteger, const GetValue& getValue)
{
    using Integers = std::integer_sequence<uint32_t, 1, 2, 3, 4>;
    using Floats = std::integer_sequence<uint32_t, 1, 2, 3, 4, 6, 8, 12, 16>;
    // The stored kind and the wanted format pick the conversion together. Integer targets have
    // loops for up to 4 numbers, which matches IsSupported. Neither list has 32, so a target of
    // that size must go through WriteMatrices or be refused.
    if (target.IsFloat())
        isInteger ? WriteLoops<IntegerToFloat>(target, count, getValue, Floats())
                  : WriteLoops<CopyNumber>(target, count, getValue, Floats());
    else if (target.IsHalf())
        isInteger ? WriteLoops<IntegerToHalf>(target, count, getValue, Floats())
                  : WriteLoops<NumberToHalf>(target, count, getValue, Floats());
    else
        isInteger ? WriteLoops<CopyNumber>(target, count, getValue, Integers())
                  : WriteLoops<FloatToInteger>(target, count, getValue, Integers());
}

/// The values lie `step` bytes apart; with 0, all instances have the same.
void Write(Target& target, uint32_t count, const void* values, size_t step, bool isInteger = false)
{
    WriteEach(target, count, isInteger, [=](uint32_t i) { return static_cast<const uint8_t*>(values) + i * step; });
}

/// `compute` writes the floats of an instance.
template <uint32_t kCount, class Compute>
void WriteComputed(Target& target, uint32_t count, const Compute& compute)
{
    // `kCount` must equal the target's components, and the target must be float or half, because
    // whatever isn't half gets the bits of the floats as they are.
    for (uint32_t i = 0; i < count; ++i, target.place += target.entry.size)
    {
        float value[kCount];
        compute(i, value);
        if (target.IsHalf())
            WriteNumbers<kCount>(target.place, value, NumberToHalf());
        else
            WriteNumbers<kCount>(target.place, value, CopyNumber());
    }
}

// --- Matrices ---

bool IsMatrix(const Target& target)
{
    return target.IsFloat() && (target.isGroup || target.components == 16) &&
           (target.IsBuiltin(kInstancedObjectToWorld, kInstancedWorldToObject) ||
            target.IsBuiltin(kInstancedPrevObjectToWorld, kInstancedPrevWorldToObject));
}

bool IsPreviousMatrix(const Target& target)
{
    // Ask this only of a target that IsMatrix has accepted, since any higher built-in number
    // passes as well.
    return target.GetBuiltin() >= kInstancedPrevObjectToWorld;
}

/// The matrices, their inverses, or both, as the property wants them.
template <class GetMatrix>
void WriteMatrices(Target& target, uint32_t count, const GetMatrix& getMatrix)
{
    const uint32_t builtin = target.GetBuiltin();
    const bool isInverse = builtin == kInstancedWorldToObject || builtin == kInstancedPrevWorldToObject;
    // There are three cases: a plain matrix fills bytes 0 to 63, a pair adds the inverse at 64 to
    // 127, and an inverse alone fills 0 to 63.
    for (uint32_t i = 0; i < count; ++i, target.place += target.entry.size)
    {
        const Matrix4x4f& matrix = getMatrix(i);
        if (!isInverse)
            memcpy(target.place, &matrix, sizeof(matrix));
        // Inverting is the costly part, so it is left out when the shader wants the matrix alone.
        if (!isInverse && !target.isGroup)
            continue;
        const Matrix4x4f inverse = GetWorldToObject(matrix);
        memcpy(target.place + (isInverse ? 0 : sizeof(matrix)), &inverse, sizeof(inverse));
    }
}

// --- What the sheets have ---

constexpr uint32_t kPropertyWords[] = {1, 1, 4, 16}; // of an element, by ShaderPropertyType

struct InstancingFallbackValue
{
    enum Source : uint32_t
    {
        kFirstSheet,
        kSecondSheet,
        kNowhere
    };
    bool IsInteger() const { return type == kShaderPropInt; }

    Source source;
    ShaderPropertyType type; ///< as it is stored: numbers may be of the other kind than was asked for
    const void* data;        ///< zeros when there is none
    uint32_t count;          ///< of elements
};

/// The first sheet may be null.
InstancingFallbackValue FindInstancingFallbackValue(FastPropertyName name, ShaderPropertyType type,
                                                    const ShaderPropertySheet* first, const ShaderPropertySheet& second)
{
    const ShaderPropertyType other = type == kShaderPropFloat ? kShaderPropInt : kShaderPropFloat;
    const bool isNumber = type == kShaderPropFloat || type == kShaderPropInt;
    InstancingFallbackValue value = {InstancingFallbackValue::kFirstSheet, type, nullptr, 0};
    // A sheet is searched for both number types before the next one has its turn, so an integer in
    // the first sheet wins over a float in the second.
    for (const ShaderPropertySheet* sheet : {first, &second})
    {
        value.type = type;
        if (sheet && (value.data = sheet->Find(name, type, value.count)))
            return value;
        value.type = other;
        if (sheet && isNumber && (value.data = sheet->Find(name, other, value.count)))
            return value;
        value.source = InstancingFallbackValue::kSecondSheet;
    }
    return {InstancingFallbackValue::kNowhere, type, kZeros, 1};
}

/// A value with fewer numbers than the property wants counts as missing.
InstancingFallbackValue FindValue(const Target& target, const ShaderPropertySheet* own,
                                  const ShaderPropertySheet& material)
{
    const ShaderPropertyType type = ShaderPropertyType(target.entry.GetPropertyType());
    const InstancingFallbackValue value = FindInstancingFallbackValue(target.entry.name, type, own, material);
    // The type under which the value is stored counts: 3 components fit into a vector of 4 words,
    // but not into a single number. Without this test the loops would read past the element.
    if (target.components > kPropertyWords[value.type])
        return {InstancingFallbackValue::kNowhere, type, kZeros, 1};
    return value;
}

void WriteMaterialValue(Target& target, uint32_t count, const ShaderPropertySheet& material)
{
    const InstancingFallbackValue value = FindValue(target, nullptr, material);
    Write(target, count, value.data, 0, value.IsInteger());
}

// --- All properties ---

bool IsSupported(const Target& target)
{
    // 6 is a sprite's flip and colour, 8 and 12 are two and three vectors, 16 is four vectors or a
    // matrix, and 32 is a matrix with its inverse. Integers are kept to 4, as WriteEach has no
    // larger loops for them.
    constexpr uint32_t kLargeCounts[] = {6, 8, 12, 16, 32}; // matrices and groups
    return (target.components >= 1 && target.components <= 4) ||
           (target.entry.GetFormat() != Layout::kInt32 && contains(kLargeCounts, target.components));
}

/// `write` fills a target for all instances, or returns false when it doesn't know how.
template <class WriteTarget>
void WriteAll(const Layout& layout, uint8_t* const* blocks, uint32_t splitGroups, const WriteTarget& write)
{
    const ProfilerMarker::AutoSample sample(s_FillInstanceProperties);
    const auto& entries = layout.GetEntries();
    for (uint32_t i = 0, size; i < entries.size(); i += size)
    {
        const Layout::Entry& entry = entries[i];
        // A group is written in one go unless its bit is set, as it must be when the values of its
        // members don't lie next to each other. kNotBuiltin is tested first, so that the shift is
        // made with built-in numbers only.
        const bool isSplit = entry.builtinIndex == Layout::kNotBuiltin || (splitGroups >> entry.builtinIndex & 1) != 0;
        size = isSplit ? 1 : layout.GetGroupSize(i);
        Target target = {entry, 0, size > 1, nullptr};
        for (uint32_t member = i; member < i + size; ++member)
            target.components += entries[member].dimension;
        // Buffers that were excluded have no block. They are skipped before the checks, so they
        // cause no warnings.
        if (!blocks[entry.stream])
            continue;
        target.place = blocks[entry.stream] + entry.offset;
        if (!IsSupported(target))
            LogWarning("Instancing: Ignore property '%s' because the data type is not supported. Values are undefined.",
                       entry.name.GetName());
        else if (!write(target))
            LogWarning("Instancing: Unhandled property '%s'. Values are undefined.", entry.name.GetName());
    }
}

// --- Render nodes ---

class NodeSource
{
public:
    // The pointers are moved to the first instance here, so the methods count from 0 up to
    // `m_Count`. With first 10 and 8 vectors per instance, `m_Vectors` begins at vector 80.
    NodeSource(uint32_t first, uint32_t count, const ShaderPropertySheet& material, const InstanceList& instances)
        : m_Instances(instances)
        , m_Items(instances.items + first)
        , m_Vectors(instances.vectors + size_t(first) * instances.vectorsPerInstance.count)
        , m_Count(count)
        , m_Materials(instances.materials ? instances.materials + first : nullptr)
        , m_Material(material)
    {
    }

    bool operator()(Target& target) const
    {
        if (target.GetBuiltin() == Layout::kNotBuiltin)
            return WriteOwnProperty(target);
        if (IsMatrix(target))
        {
            WriteMatrices(target, m_Count,
                          [&, isPrevious = IsPreviousMatrix(target)](uint32_t i) -> const Matrix4x4f&
                          { return isPrevious ? GetPreviousMatrix(GetNode(i)) : GetNode(i).worldMatrix; });
            return true;
        }
        return WriteVectors(target) || WriteSprites(target) || WriteState(target);
    }

private:
    const RenderNode& GetNode(uint32_t i) const { return m_Instances.nodes->GetNode(m_Items[i].node); }
    RenderNodeProperties GetProperties(uint32_t i) const
    {
        return GetNode(i).GetPropertiesWithHashes(m_Items[i].subMesh);
    }
    const ShaderPropertySheet& GetMaterial(uint32_t i) const
    {
        return m_Materials ? *m_Materials[i]->properties : m_Material;
    }
    bool HaveSameMaterial(uint32_t begin, uint32_t end) const
    {
        return !m_Materials || std::count(m_Materials + begin, m_Materials + end, m_Materials[begin]) == end - begin;
    }
    const Matrix4x4f& GetPreviousMatrix(const RenderNode& node) const
    {
        // The stored matrix counts only if the node was stamped with the frame that the batch asks
        // for. kNeverUpdated is ruled out apart, since two such stamps would be equal without any
        // previous matrix behind them. In all other cases the current matrix is used, so the
        // instance appears to stand still.
        const bool hasMoved = m_Instances.previousMatrixFrame != RendererData::kNeverUpdated &&
                              node.previousMatrixFrame == m_Instances.previousMatrixFrame;
        return hasMoved ? node.previousWorldMatrix : node.worldMatrix;
    }

    /// Neighbours whose sheets have the same layout have the value at the same place.
    bool WriteOwnProperty(Target& target) const
    {
        // There is no loop for 32 numbers, so going on would write nothing, and without a warning.
        if (target.components == 32)
            return false;
        for (uint32_t i = 0; i < m_Count;)
        {
            const RenderNodeProperties own = GetProperties(i);
            uint32_t end = i + 1;
            for (; end < m_Count; ++end)
            {
                const RenderNodeProperties next = GetProperties(end);
                // A null sheet and an existing one must not share a run even when their hashes
                // agree, because GetCounterpart is called below on each sheet of the run.
                if (next.layoutHash != own.layoutHash || !next.sheet != !own.sheet)
                    break;
            }
            // The search is made once per run, with the sheet and material of its first instance.
            // If the value is in the instances' own sheets, the others translate the address that
            // was found into their own sheet. The same is done with materials if they differ
            // within the run; otherwise one address with step 0 serves the whole run.
            const InstancingFallbackValue value = FindValue(target, own.sheet, GetMaterial(i));
            if (value.source == InstancingFallbackValue::kFirstSheet)
                WriteEach(target, end - i, value.IsInteger(),
                          [&](uint32_t k)
                          { return GetProperties(i + k).sheet->GetCounterpart(*own.sheet, value.data); });
            else if (value.source == InstancingFallbackValue::kSecondSheet && !HaveSameMaterial(i, end))
                WriteEach(target, end - i, value.IsInteger(),
                          [&](uint32_t k) { return GetMaterial(i + k).GetCounterpart(GetMaterial(i), value.data); });
            else
                Write(target, end - i, value.data, 0, value.IsInteger());
            i = end;
        }
        return true;
    }

    /// Writes the vectors of the layout, which the engine has worked out before.
    bool WriteVectors(Target& target) const
    {
        const InstancingLayout::VectorsPerInstance& places = m_Instances.vectorsPerInstance;
        const bool isVector = target.components == 4 || target.isGroup;
        // The built-in numbers and the vectors lie in the same order, so the distance between two
        // numbers is also that between their vectors. A target that begins with the fourth
        // property of the light probe reads from `lightProbe` + 3.
        uint32_t place;
        if (target.IsBuiltin(kInstancedSHAr, kInstancedSHC))
            place = places.lightProbe + target.GetBuiltin() - kInstancedSHAr;
        else if (target.GetBuiltin() == kInstancedProbesOcclusion)
            place = places.probesOcclusion;
        else if (target.IsBuiltin(kInstancedLightmapST, kInstancedDynamicLightmapST) && target.IsFloat())
            place = places.lightmaps + target.GetBuiltin() - kInstancedLightmapST;
        else
            return false;
        if (!isVector || target.entry.GetFormat() == Layout::kInt32)
            return false;
        // The vectors of one instance lie together, so the step is the size of a whole set: 128
        // bytes with 8 vectors per instance. A group takes several vectors in a row from its place
        // on.
        Write(target, m_Count, m_Vectors + place, places.count * sizeof(Vector4f));
        return true;
    }

    /// Instances that are no sprites get the values of one that is white, and not flipped.
    bool WriteSprites(Target& target) const
    {
        const bool isFlip = target.GetBuiltin() == kInstancedSpriteFlip;
        const uint32_t components = target.isGroup ? 6 : isFlip ? 2 : 4;
        if (!target.IsBuiltin(kInstancedSpriteFlip, kInstancedSpriteColor) || target.components != components ||
            target.entry.GetFormat() == Layout::kInt32)
            return false;
        static const SpriteDraw s_NoSprite;
        const auto getSprite = [this](uint32_t i) -> const SpriteDraw&
        {
            const SpriteDraw* const sprite = SpriteDraw::Find(GetNode(i));
            return sprite ? *sprite : s_NoSprite;
        };
        const auto writeFlip = [](const SpriteDraw& sprite, float* out)
        {
            out[0] = sprite.flipX ? -1 : 1;
            out[1] = sprite.flipY ? -1 : 1;
        };
        const auto writeColor = [](const SpriteDraw& sprite, float* out)
        {
            const ColorRGBAf color = GammaToActiveColorSpace(sprite.color);
            memcpy(out, &color, sizeof(color));
        };
        if (target.isGroup)
            WriteComputed<6>(target, m_Count,
                             [&](uint32_t i, float* out)
                             { writeFlip(getSprite(i), out), writeColor(getSprite(i), out + 2); });
        else if (isFlip)
            WriteComputed<2>(target, m_Count, [&](uint32_t i, float* out) { writeFlip(getSprite(i), out); });
        else
            WriteComputed<4>(target, m_Count, [&](uint32_t i, float* out) { writeColor(getSprite(i), out); });
        return true;
    }

    bool WriteState(Target& target) const
    {
        if (!target.IsFloat())
            return false;
        const uint32_t builtin = target.GetBuiltin();
        const bool isMax = builtin == kInstancedRendererBoundsMax;
        // The mask goes through as bits: it is copied into the memory of the float and not
        // converted. As a number, a float couldn't hold each 32-bit mask exactly, since it has
        // only 24 bits of precision.
        if (builtin == kInstancedRenderingLayer && target.components == 1)
            WriteComputed<1>(target, m_Count,
                             [&](uint32_t i, float* out)
                             { memcpy(out, &GetNode(i).renderingLayerMask, sizeof(uint32_t)); });
        else if (builtin == kInstancedLODFade && target.components == 2)
            WriteComputed<2>(target, m_Count,
                             [&](uint32_t i, float* out)
                             {
                                 const Vector4f fade = GetLODFadeVector(GetNode(i).lodFade, GetNode(i).lodFadeMode);
                                 out[0] = fade.x;
                                 out[1] = fade.y;
                             });
        else if ((isMax || builtin == kInstancedRendererBoundsMin) && target.components == 4)
            WriteComputed<4>(target, m_Count,
                             [&](uint32_t i, float* out)
                             {
                                 const AABB& bounds = GetNode(i).worldBounds;
                                 const Vector4f corner(isMax ? bounds.GetMax() : bounds.GetMin(), 0);
                                 memcpy(out, &corner, sizeof(corner));
                             });
        else
            return false;
        return true;
    }

    const InstanceList& m_Instances;
    const RenderItem* const m_Items; // of the first instance that is written
    const Vector4f* const m_Vectors;
    const uint32_t m_Count;
    const SharedMaterialData* const* const m_Materials;
    const ShaderPropertySheet& m_Material;
};
} // namespace

void FillInstanceProperties(const Layout& layout, uint8_t* const* blocks, uint32_t first, uint32_t count,
                            const ShaderPropertySheet& material, const InstanceList& instances)
{
    WriteAll(layout, blocks, instances.splitGroups, NodeSource(first, count, material, instances));
}

// --- Draws of scripts ---

namespace
{
class SheetArraySource
{
public:
    // Unlike in NodeSource, the numbers stay those of the whole draw, because the arrays of the
    // sheet begin with its first instance. The record must have a sheet.
    SheetArraySource(uint32_t first, uint32_t count, const ShaderPropertySheet& material,
                     const InstanceProbeRecord& draw)
        : m_First(first), m_End(first + count), m_Material(material), m_Draw(draw), m_Sheet(*draw.GetSheet())
    {
    }

    bool operator()(Target& target) const
    {
        // The order decides: light that is given for the whole draw comes before an array of the
        // same name in the sheet. The test for 32 components comes after IsMatrix, so it stops
        // only what WriteMatrices can't take.
        if (const Vector4f* shared = FindSharedLight(target))
            Write(target, m_End - m_First, shared, 0);
        else if (IsMatrix(target))
            WriteMatrixArray(target);
        else if (target.components == 32)
            return false;
        else
            WriteArray(target);
        return true;
    }

private:
    /// The light that all instances share.
    const Vector4f* FindSharedLight(const Target& target) const
    {
        const uint32_t builtin = target.GetBuiltin();
        if (target.entry.GetFormat() == Layout::kInt32 || (target.components != 4 && !target.isGroup))
            return nullptr;
        if (builtin == kInstancedProbesOcclusion && m_Draw.Has(InstanceProbeRecord::kOcclusion))
            return &m_Draw.GetOcclusion();
        const auto part =
            builtin < kInstancedSHBr ? InstanceProbeRecord::kFirstOrder : InstanceProbeRecord::kSecondOrder;
        if (target.IsBuiltin(kInstancedSHAr, kInstancedSHC) && m_Draw.Has(part))
            return m_Draw.GetLight() + builtin - kInstancedSHAr;
        return nullptr;
    }

    void WriteMatrixArray(Target& target) const
    {
        // Inverses are worked out from the matrices and not read from the sheet, so the array is
        // looked up under the name of the plain matrix in either case.
        const uint32_t builtin = IsPreviousMatrix(target) ? kInstancedPrevObjectToWorld : kInstancedObjectToWorld;
        const auto matrices = m_Sheet.GetMatrixArray(GetBuiltinInstancedProperty(builtin).name);
        // Clamping covers arrays that are too short. For instances 500 to 599 and 550 matrices, 50
        // are written and 50 cleared; with 400 matrices `end` is 500, and the whole chunk is
        // cleared.
        const uint32_t end = std::clamp(uint32_t(matrices.size()), m_First, m_End);
        WriteMatrices(target, end - m_First, [&](uint32_t i) -> const Matrix4x4f& { return matrices[m_First + i]; });
        for (uint32_t i = end; i < m_End; ++i, target.place += target.entry.size)
            memset(target.place, 0, target.components * sizeof(float));
    }

    void WriteArray(Target& target) const
    {
        // Write moves the target's place on, so the start is kept for AddOcclusion, which goes
        // over the same instances again.
        uint8_t* const begin = target.place;
        uint32_t next = m_First;
        const InstancingFallbackValue value = FindValue(target, &m_Sheet, m_Material);
        if (value.source == InstancingFallbackValue::kFirstSheet)
        {
            next = std::clamp(value.count, m_First, m_End);
            // The step follows the stored type, not the target: an array of vectors goes on by 16
            // bytes even if the shader reads 3 numbers of each.
            const size_t step = kPropertyWords[value.type] * sizeof(uint32_t);
            Write(target, next - m_First, static_cast<const uint8_t*>(value.data) + m_First * step, step,
                  value.IsInteger());
        }
        if (next < m_End)
            WriteRest(target, m_End - next);
        // This needs kInstancedSHC to be a target of its own. The record sees to that by splitting
        // the second-order group when no shared vectors are given for it. Instances past the end
        // of the array keep what WriteRest gave them.
        if (target.GetBuiltin() == kInstancedSHC && next > m_First && m_Draw.GetOcclusionChannel() >= 0)
            AddOcclusion(target, begin, next);
    }

    void WriteRest(Target& target, uint32_t count) const
    {
        const InstancingFallbackValue value = FindValue(target, nullptr, m_Material);
        const uint32_t renderingLayer = m_Draw.GetRenderingLayer();
        // Without a value in the material, occlusion becomes ones, so that nothing is occluded,
        // and the layer becomes that of the draw. `kOnes` has 4 numbers, hence the limit on the
        // components.
        const bool isNowhere = value.source == InstancingFallbackValue::kNowhere;
        if (isNowhere && target.GetBuiltin() == kInstancedProbesOcclusion && target.components <= 4)
            Write(target, count, &kOnes, 0);
        else if (isNowhere && target.GetBuiltin() == kInstancedRenderingLayer && target.components == 1)
            Write(target, count, &renderingLayer, 0);
        else
            Write(target, count, value.data, 0, value.IsInteger());
    }

    /// How much of the main light reaches each instance goes with its light probe.
    void AddOcclusion(const Target& target, uint8_t* place, uint32_t end) const
    {
        const auto occlusion = m_Sheet.GetVectorArray(GetBuiltinInstancedProperty(kInstancedProbesOcclusion).name);
        // The loop stops where either array ends. The channel picks x, y, z or w, so 2 reads z,
        // and the number replaces the fourth component: at byte 12 of the property in floats, at
        // byte 6 in halves.
        for (uint32_t i = m_First; i < std::min(end, uint32_t(occlusion.size())); ++i, place += target.entry.size)
        {
            const float* const value = &occlusion[i].x + m_Draw.GetOcclusionChannel();
            if (target.IsHalf())
                WriteNumbers<1>(place + 3 * sizeof(uint16_t), value, NumberToHalf());
            else
                WriteNumbers<1>(place + 3 * sizeof(float), value, CopyNumber());
        }
    }

    const uint32_t m_First, m_End;
    const ShaderPropertySheet& m_Material;
    const InstanceProbeRecord& m_Draw;
    const ShaderPropertySheet& m_Sheet;
};
} // namespace

void FillInstancePropertiesFromSheetArrays(const Layout& layout, uint8_t* const* blocks, uint32_t first, uint32_t count,
                                           const ShaderPropertySheet& material, const InstanceProbeRecord& draw)
{
    WriteAll(layout, blocks, draw.GetSplitGroups(), SheetArraySource(first, count, material, draw));
}

// --- Runs of matrices ---

void FillInstancePropertiesFromRuns(const Layout& layout, uint8_t* const* blocks, uint32_t count,
                                    const ShaderPropertySheet& material, const InstanceRunData& runs)
{
    const auto writeMatrices = [&](Target& target)
    {
        // Runs are used up in order. With 100 instances and runs of 60 and 80, the lengths are 60
        // and 40, and later runs get 0. If the runs hold only 70 matrices, the last 30 instances
        // get the identity.
        uint32_t rest = count;
        for (const InstanceMatrixRun& run : IsPreviousMatrix(target) ? runs.previousMatrixRuns : runs.matrixRuns)
        {
            const uint32_t length = std::min(rest, run.count);
            WriteMatrices(target, length, [&](uint32_t i) -> const Matrix4x4f& { return run.matrices[i]; });
            rest -= length;
        }
        WriteMatrices(target, rest, [](uint32_t) -> const Matrix4x4f& { return Matrix4x4f::identity; });
    };
    const auto writeLight = [&](Target& target)
    {
        uint32_t rest = count;
        // Probe i belongs to matrix run i, so the lengths come from `matrixRuns`. When there are
        // fewer probes than runs, the instances left over get zeros.
        for (size_t i = 0; i < std::min(runs.lightProbes.size(), runs.matrixRuns.size()); ++i)
        {
            const uint32_t length = std::min(rest, runs.matrixRuns[i].count);
            Write(target, length, runs.lightProbes[i].vectors + target.GetBuiltin() - kInstancedSHAr, 0);
            rest -= length;
        }
        Write(target, rest, kZeros, 0);
    };
    const auto write = [&](Target& target)
    {
        const bool isVector = target.entry.GetFormat() != Layout::kInt32 && (target.components == 4 || target.isGroup);
        if (IsMatrix(target))
            writeMatrices(target);
        else if (isVector && target.IsBuiltin(kInstancedSHAr, kInstancedSHC))
            writeLight(target);
        else if (isVector && target.GetBuiltin() == kInstancedProbesOcclusion)
            Write(target, count, &kOnes, 0);
        else if (target.GetBuiltin() == kInstancedRenderingLayer && target.IsFloat() && target.components == 1)
            Write(target, count, &runs.renderingLayer, 0);
        else if (target.components == 32)
            return false;
        else
            WriteMaterialValue(target, count, material);
        return true;
    };
    WriteAll(layout, blocks, runs.splitGroups, write);
}

// --- One array ---

void FillInstancePropertiesFromArray(const Layout& layout, uint8_t* const* blocks, uint32_t first, uint32_t count,
                                     const ShaderPropertySheet& material, const InstancePropertyArray& array)
{
    const auto write = [&](Target& target)
    {
        // Any other property is left unwritten, and WriteAll warns of it.
        if (target.entry.name != array.name)
            return false;
        const auto isNumber = [](uint32_t type) { return type == kShaderPropFloat || type == kShaderPropInt; };
        const uint32_t type = target.entry.GetPropertyType();
        // The two number types may stand in for each other, since WriteEach converts them. Other
        // types must match exactly, and an element must have at least as many words as the target
        // reads.
        if ((type != array.type && !(isNumber(type) && isNumber(array.type))) ||
            target.components > kPropertyWords[array.type])
        {
            LogWarning("Instancing: Property '%s' type mismatched. Values are undefined.", array.name.GetName());
            // True although nothing was written, so that WriteAll doesn't add a second warning.
            return true;
        }
        // With 30 values and instances 20 to 59, `end` is 30: 10 instances are served by the array
        // and the other 30 by the material.
        const uint32_t end = std::clamp(array.count, first, first + count);
        const size_t step = kPropertyWords[array.type] * sizeof(uint32_t);
        Write(target, end - first, static_cast<const uint8_t*>(array.values) + first * step, step,
              array.type == kShaderPropInt);
        if (end < first + count)
            WriteMaterialValue(target, first + count - end, material);
        return true;
    };
    WriteAll(layout, blocks, array.splitGroups, write);
}
