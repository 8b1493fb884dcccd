#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <memory>

struct MonoScriptCache;

/// Opens the game's script assemblies when "globalgamemanagers" is loaded, and knows from then on which script class
/// belongs to which native class. Main thread, except for the lookups.
class MonoManager final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(MonoManager, GlobalGameManager, 116)
    DECLARE_OBJECT_TRANSFER()

public:
    MonoManager(MemLabelId label, ObjectCreationMode mode);
    ~MonoManager() override;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    /// "mscorlib" is the core library. A class that the first assembly lacks is looked up in the others of the engine
    /// and the game.
    ScriptingClassPtr FindClass(core::string_ref assembly, const char* nameSpace, const char* name) const;

    /// Returns null when the class has no script class of its own or of a base class.
    ScriptingClassPtr GetClassForNativeType(const NativeTypeRecord& type) const
    {
        return type.runtimeTypeIndex < m_ClassesByNativeType.size() ? m_ClassesByNativeType[type.runtimeTypeIndex]
                                                                    : nullptr;
    }
    /// The native class that has this very script class; null for one that derives from it.
    const NativeTypeRecord* FindNativeTypeForClass(ScriptingClassPtr scriptClass) const;

    ScriptingImagePtr GetAssemblyImage(int32_t index) const;
    core::string GetAssemblyName(int32_t index) const;
    int32_t GetAssemblyIndexFromImage(ScriptingImagePtr image) const; ///< -1 for images that are no script assembly

    // Hashes of what the game was built with; zero when unknown. Bundles that were built with other scripts are
    // refused.
    Hash128 FindScriptHash(const Hash128& key) const;
    Hash128 FindRuntimeClassHash(const NativeTypeRecord& type) const;

    MonoScriptManager& GetScriptManager() { return m_ScriptManager; }
    /// Keeps what is known of a script class; see GetOrCreateMonoScriptCache.
    std::weak_ptr<MonoScriptCache>& GetScriptCacheOfClass(ScriptingClassPtr scriptClass)
    {
        return m_ScriptCaches[scriptClass];
    }
    const dynamic_array<ScriptingImagePtr>& GetAssemblyImages() const { return m_AssemblyImages; }

    /// Whether scripts must not be called any more.
    bool IsDestroying() const { return m_IsDestroying; }

private:
    struct ClassOfNativeType
    {
        ScriptingClassPtr scriptClass;
        const NativeTypeRecord* nativeType;
    };

    void LoadAssemblies();
    void BindNativeTypes();
    ScriptingClassPtr FindModuleClass(const char* className, const char* moduleName) const;

    dynamic_array<std::pair<Hash128, Hash128>> m_ScriptHashes;                       // by key
    dynamic_array<std::pair<const NativeTypeRecord*, Hash128>> m_RuntimeClassHashes; // by type
    MonoScriptManager m_ScriptManager;
    core::hash_map<ScriptingClassPtr, std::weak_ptr<MonoScriptCache>> m_ScriptCaches;

    dynamic_array<ScriptingImagePtr> m_AssemblyImages;
    core::hash_map<core::string, int32_t> m_AssemblyIndices; // by name, with and without ".dll"
    dynamic_array<ScriptingClassPtr> m_ClassesByNativeType;  // by runtime type index
    dynamic_array<ClassOfNativeType> m_NativeTypesByClass;   // by class
    bool m_IsDestroying = false;
};

/// Returns null before "globalgamemanagers" is loaded.
MonoManager* GetMonoManager();

/// Sets the assemblies to open, with what each is: engine modules are 2, game scripts 16.
void SetScriptingAssemblies(const dynamic_array<core::string>& names, const dynamic_array<int32_t>& types);
int32_t GetAssemblyCount();
int32_t GetAssemblyType(int32_t index); ///< 32 outside the list

inline ScriptingClassPtr scripting_class_from_name(core::string_ref assembly, const char* nameSpace, const char* name)
{
    const MonoManager* manager = GetMonoManager();
    return manager ? manager->FindClass(assembly, nameSpace, name) : nullptr;
}
