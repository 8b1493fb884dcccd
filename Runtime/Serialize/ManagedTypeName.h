#pragma once

#include "Runtime/Core/String.h"

/// A script class by its names. The text form is "Assembly Name.Space.Class"; assembly and namespace may be missing.
struct ManagedTypeName
{
    core::string assemblyName;
    core::string nameSpace;
    core::string className;

    bool operator==(const ManagedTypeName&) const = default;
};

core::string FormatManagedTypeName(const ManagedTypeName& name);

/// Returns false when the text names no class, as a number does not. Parts that the text leaves out stay as they are.
bool ParseManagedTypeName(core::string_ref text, ManagedTypeName& name);
