#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Serialize/SerializeTraits.h"
#include "Runtime/Serialize/TransferFlags.h"

/// The base of all transfer families, with the traits by which a routine asks what it is run for:
///
///     if constexpr (TransferFunction::kIsReading)
///         m_Cache.Rebuild();
///
/// One family object serves one transfer on one thread.
class TransferBase
{
public:
    static constexpr bool kIsReading = false;
    static constexpr bool kIsWriting = false;
    static constexpr bool kIsRemapping = false;
    static constexpr bool kIsTypeTree = false;
    static constexpr bool kIsJSON = false;

    uint64_t GetFlags() const { return m_Flags; }
    bool HasFlag(TransferFlags flag) const { return (m_Flags & flag) != 0; }

    /// The caller hands it through for the routines to read.
    uint64_t GetUserData() const { return m_UserData; }
    void SetUserData(uint64_t userData) { m_UserData = userData; }

    /// Where the paths of streamed data start. Null when they stand as they are.
    const char* GetStreamedDataPrefix() const { return m_StreamedDataPrefix; }
    void SetStreamedDataPrefix(const char* prefix) { m_StreamedDataPrefix = prefix; }

    // Versions matter when reading older layouts: see SafeBinaryRead. Everyone else has the present layout.
    void SetVersion(int16_t) {}
    static constexpr bool IsVersionEqual(int16_t) { return false; }
    static constexpr bool IsVersionSmallerOrEqual(int16_t) { return false; }
    static constexpr bool IsCurrentVersion() { return true; }

    /// Type trees add them to the node of the type being transferred, before its fields.
    void AddMetaFlags(uint32_t) {}

    /// Whether the field transferred last was there.
    static constexpr bool DidReadLastField() { return true; }

protected:
    explicit TransferBase(uint64_t flags) : m_Flags(flags) {}

    /// The least that an element takes in a stream, for testing stored counts.
    template <class T>
    static constexpr uint64_t kSmallestSize = SerializeTraits<T>::kIsBasic ? sizeof(T) : 1;

    uint64_t m_Flags;
    uint64_t m_UserData = 0;
    const char* m_StreamedDataPrefix = nullptr;
};
