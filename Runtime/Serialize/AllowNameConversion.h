#pragma once

/// Lets stored data hold a field under the name it had in earlier versions. All three must be literals: the pointers
/// are kept. Called while the modules register, before anything is read.
///
///     RegisterAllowNameConversion("AvatarMask", "elements", "m_Elements");
void RegisterAllowNameConversion(const char* typeName, const char* oldName, const char* newName);

/// Does the same for a native class and every class derived from it.
void RegisterAllowNameConversionInDerivedTypes(const char* className, const char* oldName, const char* newName);

/// The old names of a field one after another, in the order of their bytes: null behind the last.
///
///     for (const char* old = FindOldFieldName(type, field); old; old = FindOldFieldName(type, field, old))
const char* FindOldFieldName(const char* typeName, const char* fieldName, const char* previous = "");

/// Whether the stored name is an old one of the field.
bool IsOldFieldName(const char* typeName, const char* fieldName, const char* storedName);
