/*
 * Joins the three names of a script class into one text and splits such a text again; the first
 * space ends the assembly, the last dot starts the class.
 */
#include "Runtime/Serialize/ManagedTypeName.h"

#include "Runtime/Core/StringSplit.h"

core::string FormatManagedTypeName(const ManagedTypeName& name)
{
    core::string fullName, text;
    core::JoinNonEmpty(name.nameSpace, ".", name.className, fullName);
    core::JoinNonEmpty(name.assemblyName, " ", fullName, text);
    return text;
}

bool ParseManagedTypeName(core::string_ref text, ManagedTypeName& name)
{
    // "0" and "12" are numbers, while "012" passes as a name.
    const bool isNumber = text.find_first_not_of("0123456789") == text.npos && (text.size() == 1 || text[0] != '0');
    if (text.empty() || isNumber)
        return false;

    dynamic_array<core::string_ref> parts(kMemTempAlloc);
    core::SplitToRefs(text, ' ', parts);
    if (parts.empty())
        return false;
    // "Game UI.Menu.Button" gives "Game", "UI.Menu" and "Button"; without a space, the only part
    // is the full name.
    const core::string_ref fullName = parts[parts.size() > 1 ? 1 : 0];
    dynamic_array<core::string> names(kMemTempAlloc);
    core::Split(fullName, '.', names);
    if (names.empty())
        return false;

    if (parts.size() > 1)
        name.assemblyName = parts[0];
    name.className = names.back();
    names.pop_back();
    if (!names.empty())
        name.nameSpace = core::JoinStrings(names, ".");
    return true;
}
