#pragma once

#include "Runtime/Core/DynamicArray.h"

/// The code of a variant that nobody has drawn with yet, and nobody may ever. Variants of one program differ in few
/// lines, so only what differs from a similar one takes memory:
///
///     PackedCode packed;
///     packed.Pack(code, first);
///     ...
///     packed.Unpack(first, code);
class PackedCode
{
public:
    using Code = dynamic_array<uint8_t>;

    void Pack(const Code& code, const Code& similar);
    /// `similar` must be the code that it was packed with.
    void Unpack(const Code& similar, Code& out) const;
    void Clear() { m_Bytes.clear_dealloc(); }

    size_t GetPackedSize() const { return m_Bytes.size(); }

private:
    Code m_Bytes{kMemShader}; ///< the code itself where packing gains nothing
    size_t m_Size = 0;
};
