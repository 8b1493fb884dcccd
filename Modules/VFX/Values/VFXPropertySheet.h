#pragma once

#include "Modules/VFX/Data/VFXPropertySheetSerializedBase.h"
#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Runtime/Shaders/SerializeFastPropertyName.h"

struct VFXExposedValues;

template <class T>
struct VFXEntryExposed
{
    static const char* GetTypeString() { return "VFXEntryExposed"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(value, "m_Value");
        transfer.Align();
        transfer.Transfer(name, "m_Name");
        transfer.Align();
        transfer.Transfer(isOverridden, "m_Overridden");
        transfer.Align();
    }

    T value = T();
    FastPropertyName name;
    bool isOverridden = false;
};

/// The values of an effect that a component sets, by name. Files hold all but the graphics buffers. Names that the
/// present asset doesn't have stay for one that does.
class VFXPropertySheet : public VFXPropertySheetSerializedBase<VFXEntryExposed>
{
public:
    using Serialized = VFXPropertySheetSerializedBase<VFXEntryExposed>;

    void Clear() { *this = VFXPropertySheet(); }

    /// Takes over the present values: all that are overridden, and those that it has already.
    void CaptureValues(const VFXExposedValues& values);

    dynamic_array<VFXEntryExposed<VFXValueContainer::GraphicsBufferEntry>> graphicsBuffers;
};
