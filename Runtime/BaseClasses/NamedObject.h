#pragma once

#include "Runtime/BaseClasses/EditorExtension.h"
#include "Runtime/Core/RefCountedString.h"

/// An asset with a name of its own. Components have none: theirs is their game object's.
class NamedObject : public EditorExtension
{
    DECLARE_NATIVE_CLASS(NamedObject, EditorExtension, 130)
    DECLARE_OBJECT_TRANSFER()

public:
    using EditorExtension::EditorExtension;

    const char* GetName() const override { return m_Name.c_str(); }
    void SetName(const char* name) override;

private:
    RefCountedString m_Name;
};
