/*
 * Keeps an effect's live values in a container, and a row per exposed name that points into it.
 * InitializeFromAsset must come first: it fills the container from the asset and builds the rows
 * with their overrides off. ApplySheet then looks up the entries of a component's sheet among
 * these rows and writes the overridden ones over the asset's numbers. FillDefaultValues lays out a
 * container from an asset's expressions, with a fallback where the sheet has no entry.
 */
#include "Modules/VFX/Values/VFXExposedValues.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Values/VFXPropertySheet.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture.h"

#include <algorithm>
#include <bit>

namespace
{
/// The value that scripts read when the asset's sheet lacks it.
template <class T>
T GetFallback()
{
    return T();
}
/// The value that a property has when nobody has set it. Effects were made with it, and would look otherwise with
/// another one.
template <class T>
requires std::is_same_v<T, float> || std::is_same_v<T, Vector2f> || std::is_same_v<T, Vector3f> ||
    std::is_same_v<T, Vector4f> || std::is_same_v<T, Matrix4x4f>
        T GetFallback()
{
    // Each component gets the same bits, so a Matrix4x4f comes out with sixteen equal elements and
    // not as an identity. The more constrained overload wins over the plain one for these five
    // types.
    T value;
    float components[sizeof(T) / sizeof(float)];
    std::fill(std::begin(components), std::end(components), std::bit_cast<float>(0x3DCDCDCD));
    std::memcpy(static_cast<void*>(&value), components, sizeof(T));
    return value;
}
} // namespace

void FillDefaultValues(const VFXAssetPropertySheet& sheet, VFXValueContainer& values,
                       const VFXExpressionContainer& expressions)
{
    values.Clear();
    values.ResizeWords(ComputeValueWordCount(expressions), kVFXNoIndex);
    for (uint32_t i = 0; i < expressions.expressions.size(); ++i)
    {
        const Expression& expression = expressions.expressions[i];
        if (expression.op != kVFXExternalValue)
            continue;
        const uint32_t type = GetExpressionValueType(expression);
        const uint32_t index = uint32_t(expression.valueIndex);
        if (type == kVFXValueGraphicsBuffer)
            values.SetGraphicsBuffer(index, nullptr);
        sheet.VisitField(type,
                         [&]<class T>(const dynamic_array<VFXEntryExpressionValue<T>>& entries)
                         {
                             // Entries name their expression by its position i. The first match is
                             // stored and leaves the lambda, so the fallback below is reached just
                             // when none matches.
                             for (const auto& entry : entries)
                                 if (entry.expressionIndex == i)
                                     return values.Set(index, entry.value);
                             values.Set(index, GetFallback<T>());
                         });
    }
}

// --- Rows ---

void VFXExposedValues::Clear()
{
    rows.clear_dealloc();
    values.Clear();
}

void VFXExposedValues::InitializeFromAsset(const VisualEffectAsset& asset)
{
    asset.ApplyPropertySheet(values);
    const dynamic_array<VFXMapping>& exposed = asset.GetInfo().exposedExpressions;
    rows.clear();
    rows.reserve(exposed.size());
    // mapping.index counts expressions, while the row keeps valueIndex, the value's place in the
    // container.
    for (const VFXMapping& mapping : exposed)
    {
        const Expression& expression = asset.GetExpressions().expressions[mapping.index];
        rows.push_back({mapping.name, GetExpressionValueType(expression), uint32_t(expression.valueIndex)});
    }
}

uint32_t VFXExposedValues::FindIndex(FastPropertyName name) const
{
    for (uint32_t i = 0; i < rows.size(); ++i)
        if (rows[i].name == name)
            return i;
    return kVFXNoIndex;
}

// Checks the type of the first row with the name, and does not go on to a later one of the same
// name.
const VFXExposedValues::Row* VFXExposedValues::Find(FastPropertyName name, uint32_t type) const
{
    const uint32_t index = FindIndex(name);
    return index != kVFXNoIndex && rows[index].type == type ? &rows[index] : nullptr;
}

// --- Overrides ---

namespace
{
template <class T>
bool IsCompatible(uint32_t type, const T&)
{
    return type == kVFXValueTypeOf<T>;
}
bool IsCompatible(uint32_t type, const VFXValueContainer::GraphicsBufferEntry&)
{
    return type == kVFXValueGraphicsBuffer;
}
// All objects share one entry type, so the row's type has to be compared with the object itself.
bool IsCompatible(uint32_t type, const PPtr<Object>& object)
{
    return IsObjectValueCompatible(type, object.GetInstanceID());
}
} // namespace

void VFXExposedValues::ApplySheet(const VFXPropertySheet& sheet)
{
    const auto apply = [&](const auto& entries)
    {
        for (const auto& entry : entries)
        {
            const uint32_t index = FindIndex(entry.name);
            if (index == kVFXNoIndex || !IsCompatible(rows[index].type, entry.value))
                continue;
            // An entry that is not overridden still clears the row's flag, but leaves the value
            // alone. With 2 from the asset and such an entry holding 5, the effect keeps 2.
            rows[index].isOverridden = entry.isOverridden;
            if (entry.isOverridden)
                values.Set(rows[index].valueIndex, entry.value);
        }
    };
    apply(sheet.ints.entries);
    apply(sheet.uints.entries);
    apply(sheet.floats.entries);
    apply(sheet.vectors2.entries);
    apply(sheet.vectors3.entries);
    apply(sheet.vectors4.entries);
    apply(sheet.matrices.entries);
    apply(sheet.curves.entries);
    apply(sheet.gradients.entries);
    apply(sheet.objects.entries);
    apply(sheet.bools.entries);
    apply(sheet.graphicsBuffers);
}

bool IsObjectValueCompatible(uint32_t type, int32_t instanceID)
{
    if (!IsObjectValueType(type))
        return false;
    const Object* object = Object::IDToPointer(instanceID);
    if (!object)
        return true;
    if (type == kVFXValueMesh)
        return object->Is<Mesh>();
    return type == kVFXValueSkinnedMeshRenderer ? object->Is<SkinnedMeshRenderer>() : object->Is<Texture>();
}
