#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

/// An asset that holds one block of text, or of bytes.
class TextAsset : public NamedObject
{
    DECLARE_NATIVE_CLASS(TextAsset, NamedObject, 49)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    virtual void SetScriptText(core::string_ref text);
    virtual ScriptingArrayPtr GetBytes();
    virtual ScriptingArrayPtr GetPreviewBytes(size_t maximum);

    const core::string& GetScriptText() const { return m_Script; }

private:
    core::string m_Script;
};

/// Makes a text asset for a script, whose object becomes the wrapper.
void CreateTextAssetFromScript(ScriptingObjectPtr wrapper, core::string_ref text);
