#pragma once

#include <cstdint>

/// A shader property by its number: names are looked up once, and only numbers are compared.
///
///     static FastPropertyName s_Color("_Color");
///     sheet.SetColor(s_Color, color);
///
/// The same name has the same number from any thread as long as the process runs; files hold names. A name that is set
/// while static objects are made, before the engine starts, must last: its number comes with the start.
struct FastPropertyName
{
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    constexpr FastPropertyName() = default;
    explicit constexpr FastPropertyName(uint32_t inIndex) : index(inIndex) {}
    explicit FastPropertyName(const char* name) { SetName(name); }

    void SetName(const char* name);
    /// Returns "<noninit>" for a number that names nothing. Valid until the engine shuts down.
    const char* GetName() const;

    /// Looks for a name with the given ComputePropertyNameHash among all that were ever set. kNone when there is none.
    void InitFromNameHash(uint32_t hash);

    // The engine's own parameters have their kind in the top two bits, and below it their place in BuiltinShaderParams.
    static constexpr uint32_t kKindMask = 0xC0000000;
    static constexpr uint32_t kVectorKind = 0x40000000;
    static constexpr uint32_t kMatrixKind = 0x80000000;
    static constexpr uint32_t kTexEnvKind = 0xC0000000;
    bool IsBuiltinVector() const { return (index & kKindMask) == kVectorKind; }
    bool IsBuiltinMatrix() const { return (index & kKindMask) == kMatrixKind; }
    bool IsBuiltinTexEnv() const { return (index & kKindMask) == kTexEnvKind && index != kNone; }
    uint32_t GetBuiltinIndex() const { return index & ~kKindMask; }

    constexpr bool operator==(const FastPropertyName&) const = default;
    constexpr bool operator<(const FastPropertyName& other) const { return index < other.index; }

    uint32_t index = kNone;
};

inline uint32_t PropertyNameToID(const char* name)
{
    return FastPropertyName(name).index;
}

/// A hash of 28 bits, by which animations name properties.
uint32_t ComputePropertyNameHash(const char* name);
