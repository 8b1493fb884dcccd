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

    /// Returns null if there is no such header.
    const core::string* Find(core::string_ref name) const;

    /// Sets a header. If there is one of that name, its value is replaced, or the new value joins it behind a comma.
    void Set(core::string_ref name, core::string_ref value, bool replace);

    const Header* begin() const { return m_Headers.begin(); }
    const Header* end() const { return m_Headers.end(); }

private:
    core::string* FindValue(core::string_ref name);

    dynamic_array<Header> m_Headers{kMemWebRequest};
};

/// Sets a header if its name and its value are what servers understand, and it isn't the system's.
WebError SetRequestHeader(WebHeaderList& headers, core::string_ref name, core::string_ref value, bool replace);

/// Adds lines of the form "name: value", up to the first line that has another form.
void ParseHeaderLines(WebHeaderList& headers, core::string_ref text);

/// Says whether the project's settings allow a request to that address. They may forbid those without TLS.
bool IsInsecureConnectionAllowed(core::string_ref url);
