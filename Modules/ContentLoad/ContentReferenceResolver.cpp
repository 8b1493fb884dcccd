/*
 * Translates the references of one content file, first from a file index and path ID to an
 * instance ID, then from an instance ID to the object. SetUp has to run first, because it builds
 * the table of targets that both lookups use. Content files are searched through their records,
 * while assets outside of them go through the persistent manager.
 */
#include "Modules/ContentLoad/ContentReferenceResolver.h"

#include "Modules/ContentLoad/ContentFileRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/PersistentManager.h"

void ContentReferenceResolver::SetUp(std::span<const FileIdentifier> externals)
{
    // The file itself takes place 0, so external i is found at i + 1. If the counts below differ,
    // this remains the only entry, and each reference to another file then resolves to 0 with an
    // error.
    m_Targets = {{&m_File}};
    const dynamic_array<ContentFileRecord*>& dependencies = m_File.dependencies;
    if (dependencies.size() != externals.size())
    {
        LogError("ContentFile %s expected %d references, but %d were provided", m_File.path.c_str(),
                 int(externals.size()), int(dependencies.size()));
        return;
    }
    for (size_t i = 0; i < externals.size(); ++i)
    {
        // Such a file is looked up by its path, and dependencies[i] is ignored. It still needs a
        // place in the list, as the counts must agree.
        if (externals[i].guid != GUID()) // only assets have one
        {
            m_Targets.push_back({nullptr, GetPersistentManager()->InsertPathName(externals[i].pathName)});
            continue;
        }
        if (!dependencies[i])
            LogError("ContentFile %s expected a dependency at index %d, but null was provided", m_File.path.c_str(),
                     int(i));
        // A missing dependency is added as null all the same, to keep the later indices in step.
        m_Targets.push_back({dependencies[i]});
    }
}

int32_t ContentReferenceResolver::ResolveInstanceID(const LocalSerializedObjectIdentifier& identifier)
{
    const auto [index, pathID] = identifier;
    if (pathID == 0)
        return 0;
    // As an unsigned number a negative index is huge (-1 becomes 4294967295), so one comparison
    // catches both ends.
    if (uint32_t(index) >= m_Targets.size())
    {
        LogError("ContentFile %s contains an external reference index (%d) which is larger than the external reference "
                 "table of size %d",
                 m_File.path.c_str(), index, int(m_Targets.size()));
        return 0;
    }
    const Target& target = m_Targets[index];
    // This has to come before the null check, because targets of the persistent manager have no
    // file either.
    if (target.persistentFileIndex >= 0)
    {
        m_UsesPersistentManager = true;
        return GetPersistentManager()->SerializedObjectIdentifierToInstanceID({target.persistentFileIndex, pathID});
    }
    if (!target.file)
    {
        LogError("ContentFile %s (ID %ld) cannot resolve reference to LFID %ld because the dependency was not "
                 "provided. Dependency Index %d",
                 m_File.path.c_str(), long(m_File.id), long(pathID), index - 1);
        return 0;
    }
    const auto found = target.file->indexByPathID.find(pathID);
    if (found != target.file->indexByPathID.end())
        return target.file->GetInstanceID(found->second);
    LogError("ContentFile %s could not find local identifier in file %llu, file Index %d", m_File.path.c_str(),
             static_cast<unsigned long long>(pathID), index);
    return 0;
}

// Asks the content files in table order, the file itself first. Once a file is no longer in
// progress, its record only shows that the ID belongs to it; the registry, read under its lock,
// decides whether the object still exists.
Object* ContentReferenceResolver::FindObject(int32_t instanceID)
{
    for (const Target& target : m_Targets)
        if (Object* object = target.file ? target.file->FindObject(instanceID) : nullptr)
        {
            if (target.file->status == kContentInProgress)
                return object; // perhaps not registered yet
            ObjectRegistryLock lock(ObjectRegistryLock::kRead);
            return Object::FindLoaded(instanceID); // scripts may have destroyed it
        }
    return nullptr;
}
