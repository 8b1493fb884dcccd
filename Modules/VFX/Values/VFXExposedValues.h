#pragma once

#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Runtime/GfxDevice/FastPropertyName.h"

class VFXPropertySheet;
class VisualEffectAsset;
struct VFXExpressionContainer;
template <template <class> class Entry>
struct VFXPropertySheetSerializedBase;
template <class T>
struct VFXEntryExpressionValue;

/// The values of one effect, with the names of those that components and scripts may set.
///
///     values.InitializeFromAsset(*asset);
///     values.ApplySheet(component.m_PropertySheet);
///     const uint32_t row = values.FindIndex(name);
struct VFXExposedValues
{
    struct Row
    {
        FastPropertyName name;
        uint32_t type;       ///< a VFXValueType
        uint32_t valueIndex; ///< among the values
        bool isOverridden = false;
    };

    void Clear();
    /// Gives all values the numbers of the asset.
    void InitializeFromAsset(const VisualEffectAsset& asset);
    /// Takes over the values of a component. Those of other types, and objects of the wrong kind, are left out.
    void ApplySheet(const VFXPropertySheet& sheet);

    /// Finds the first value with the name. Returns kVFXNoIndex when there is none.
    uint32_t FindIndex(FastPropertyName name) const;
    /// Finds a row, but only if it is of that type.
    const Row* Find(FastPropertyName name, uint32_t type) const;

    dynamic_array<Row> rows; ///< in the asset's order
    VFXValueContainer values;
};

/// Whether a value of the type may refer to the object. Null may always be, and so may an object that is not there.
bool IsObjectValueCompatible(uint32_t type, int32_t instanceID);
/// Makes room for all expressions, and sets those that have their value from outside. What the sheet lacks gets a
/// default.
void FillDefaultValues(const VFXPropertySheetSerializedBase<VFXEntryExpressionValue>& sheet, VFXValueContainer& values,
                       const VFXExpressionContainer& expressions);
