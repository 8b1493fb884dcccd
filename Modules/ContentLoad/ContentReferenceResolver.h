#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Serialize/ReferenceResolver.h"

#include <span>

struct ContentFileRecord;
struct FileIdentifier;

/// Finds what the references in a content file lead to: to the file itself, to the content files that were given for
/// it, and to assets outside of content files, which the persistent manager knows. Everything that cannot be found is
/// null, with an error in the log.
class ContentReferenceResolver final : public ReferenceResolver
{
public:
    explicit ContentReferenceResolver(const ContentFileRecord& file) : m_File(file) {}

    /// Matches the files that the content file refers to with the dependencies that it was given.
    void SetUp(std::span<const FileIdentifier> externals);

    int32_t ResolveInstanceID(const LocalSerializedObjectIdentifier& identifier) override;
    Object* FindObject(int32_t instanceID) override;

    /// Whether a reference led to the persistent manager. That manager integrates the objects that it loads.
    bool UsesPersistentManager() const { return m_UsesPersistentManager; }

private:
    struct Target
    {
        const ContentFileRecord* file; ///< null: none was given, or the file is the persistent manager's
        int32_t persistentFileIndex = -1;
    };

    const ContentFileRecord& m_File;
    dynamic_array<Target> m_Targets{kMemSerialization}; // by number in the file; 0 is the file itself
    bool m_UsesPersistentManager = false;
};
