/*
 * Copies an effect's live values back into the sheet that is stored with the component.
 * CaptureValues goes through the exposed rows, picks the list that fits the row's type, and lets
 * the GetValue overload for that type fetch the value. Entries whose names have no row stay
 * untouched.
 */
#include "Modules/VFX/Values/VFXPropertySheet.h"

#include "Modules/VFX/Values/VFXExposedValues.h"

namespace
{
/// Returns false if there is no value yet.
template <class T>
bool GetValue(const VFXValueContainer& values, uint32_t index, T& value)
{
    value = values.Get<T>(index);
    return true;
}
bool GetValue(const VFXValueContainer& values, uint32_t index, AnimationCurve& curve)
{
    const AnimationCurve* found = values.GetAnimationCurve(index);
    if (found)
        curve = *found;
    return found;
}
bool GetValue(const VFXValueContainer& values, uint32_t index, Gradient& gradient)
{
    const Gradient* found = values.GetGradient(index);
    if (found)
        gradient = *found;
    return found;
}
bool GetValue(const VFXValueContainer& values, uint32_t index, PPtr<Object>& object)
{
    object.SetInstanceID(values.GetObjectInstanceID(index));
    return true;
}
bool GetValue(const VFXValueContainer& values, uint32_t index, VFXValueContainer::GraphicsBufferEntry& buffer)
{
    buffer = values.GetGraphicsBuffer(index);
    return true;
}
} // namespace

void VFXPropertySheet::CaptureValues(const VFXExposedValues& exposed)
{
    for (const VFXExposedValues::Row& row : exposed.rows)
    {
        const auto capture = [&]<class T>(dynamic_array<VFXEntryExposed<T>>& entries)
        {
            VFXEntryExposed<T>* found = nullptr;
            for (VFXEntryExposed<T>& entry : entries)
                if (!found && entry.name == row.name)
                    found = &entry;
            // A value that nobody has overridden gets no new entry, which keeps the sheet down to
            // what was set.
            if (!found && !row.isOverridden)
                return;
            if (!found)
            {
                found = &entries.emplace_back();
                found->name = row.name;
            }
            // GetValue stands first so that the value is copied even when the row is not
            // overridden. A curve or gradient that is still null leaves the entry's value and
            // turns its flag off.
            found->isOverridden = GetValue(exposed.values, row.valueIndex, found->value) && row.isOverridden;
        };
        if (row.type == kVFXValueGraphicsBuffer)
            capture(graphicsBuffers);
        else if (row.type != kVFXValueCameraBuffer)
            VisitField(row.type, capture);
    }
}
