#pragma once

#include "Modules/WebRequest/WebError.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// The headers of a request or of its answer, in the order in which they came. Names are found whatever their case.
class WebHeaderList
{
public:
    struct Header
    {
        using bitwise_movable = Header;

        core::string name;
        core::string value;
    };

    /// Null when there is none.
    const core::string* Find(core::string_ref name) const;

    /// A value that is there is replaced, or the new one joins it behind a comma.
    void Set(core::string_ref name, core::string_ref value, bool replace);

    const Header* begin() const { return m_Headers.begin(); }
    const Header* end() const { return m_Headers.end(); }

private:
    core::string* FindValue(core::string_ref name);

    dynamic_array<Header> m_Headers{kMemWebRequest};
};

/// Sets a header if its name and its value are what servers understand, and it isn't the system's.
WebError SetRequestHeader(WebHeaderList& headers, core::string_ref name, core::string_ref value, bool replace);

/// Adds lines "name: value", up to the first line that is none.
void ParseHeaderLines(WebHeaderList& headers, core::string_ref text);

/// Whether the project's settings let a request go to that address. Without TLS, they may not.
bool IsInsecureConnectionAllowed(core::string_ref url);
