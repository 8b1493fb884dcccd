/*
 * Answers the scripts' calls about shader keywords, and turns keyword sets into arrays of script
 * structs and back. A script's keyword carries the address of a LocalKeywordSpace and a number in
 * it. Calls that get such an address go through ScriptingKeywordSpace::Get before they read the
 * space, and give an empty or default answer when it returns null; calls that get a shader take
 * its space directly. Calls on keyword sets only log errors and report nothing as on. The static
 * object at the end passes on the function that binds all of them.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/ScriptingKeywords.h"
#include "Runtime/Shaders/Shader.h"

#define RENDERING "QuarnEngine.Rendering."

const LocalKeywordSpace* ScriptingKeywordSpace::Get() const
{
    // The space is not read before IsAlive has found its address, as the owning shader may be gone
    // while a script still holds the keyword.
    if (space && LocalKeywordSpace::IsAlive(space))
        return space;
    LogError("LocalKeyword not initialized.");
    return nullptr;
}

// Compares addresses only, so a space that is gone is not touched. A mismatch is logged, but the
// number is returned all the same; it says nothing about `space` then.
uint32_t GetLocalKeywordIndex(const ScriptingLocalKeyword& keyword, const LocalKeywordSpace* space)
{
    if (!space || keyword.space.space != space)
        LogError("Local keyword %s comes from a different shader.",
                 keyword.name ? ScriptingStringToCppString(keyword.name).c_str() : "");
    return keyword.index;
}

// `out` may be an element of a managed array, as in GetKeywords, so the name is stored through
// StoreScriptingReference and not by plain assignment.
static void SetLocalKeyword(ScriptingLocalKeyword& out, const LocalKeywordSpace* space, core::string_ref name,
                            uint32_t index)
{
    out.space = {space};
    StoreScriptingReference(&out.name, scripting_string_new(name));
    out.index = index;
}

// The set must belong to `space`, because its numbers index the space's names unchecked. Count
// matches the loop's passes, so `element` stays within the array.
ScriptingArrayPtr LocalKeywordsToScripting(const ShaderKeywordSet& keywords, const LocalKeywordSpace& space)
{
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().LocalKeyword, keywords.Count());
    auto* element = GetScriptingArrayElements<ScriptingLocalKeyword>(array);
    for (const uint32_t keyword : keywords)
        SetLocalKeyword(*element++, &space, space.GetNames()[keyword], keyword);
    return array;
}

ShaderKeywordSet ScriptingToLocalKeywords(std::span<const ScriptingLocalKeyword> keywords,
                                          const LocalKeywordSpace& space)
{
    ShaderKeywordSet result(space);
    // Only the numbers matter; the space noted in each keyword is not compared. kNoKeyword is
    // 65,535, while the numbers of even a full space end at 65,534, so it is left out.
    for (const ScriptingLocalKeyword& keyword : keywords)
        space.Enable(keyword.index, result);
    return result;
}

namespace
{
// Older scripts ask for the same by the names of another class.
template <auto kFunction>
void Bind(const char* name, const char* olderName)
{
    BindInternalCall<kFunction>(name);
    BindInternalCall<kFunction>(olderName);
}

// --- Global keywords ---

uint32_t GetGlobalKeywordCount()
{
    return GetGlobalKeywordSpace().GetKeywordCount();
}

uint32_t GetGlobalKeywordIndex(core::string_ref name)
{
    return GetGlobalKeywordSpace().Find(name);
}

void CreateGlobalKeyword(core::string_ref name)
{
    GetGlobalKeywordSpace().FindOrCreateAndNotify(name, &GetGlobalShaderProperties().keywords);
}

LocalKeywordSpace::KeywordType GetGlobalKeywordType(uint32_t keyword)
{
    // The number alone decides, and nothing checks that it is in use: one beyond the last global
    // keyword also gives kTypeUser.
    return keyword < kBuiltinKeywordCount ? LocalKeywordSpace::kTypeEngineSupplied : LocalKeywordSpace::kTypeUser;
}

void BindGlobalKeywords()
{
    Bind<&GetGlobalKeywordCount>(RENDERING "GlobalKeyword::GetGlobalKeywordCount",
                                 RENDERING "ShaderKeyword::GetGlobalKeywordCount");
    Bind<&GetGlobalKeywordIndex>(RENDERING "GlobalKeyword::GetGlobalKeywordIndex",
                                 RENDERING "ShaderKeyword::GetGlobalKeywordIndex");
    Bind<&CreateGlobalKeyword>(RENDERING "GlobalKeyword::CreateGlobalKeyword",
                               RENDERING "ShaderKeyword::CreateGlobalKeyword");
    BindInternalCall<&GetGlobalKeywordType>(RENDERING "ShaderKeyword::GetGlobalShaderKeywordType");
}

// --- Keywords of one shader ---

uint32_t GetKeywordCount(const Shader* shader)
{
    return shader ? shader->GetKeywordSpace().GetKeywordCount() : 0;
}

int32_t GetKeywordIndex(const Shader* shader, core::string_ref name)
{
    // Failure has two answers: -1 without a shader, but kNoKeyword when the shader lacks the name,
    // which arrives as 65,535 in the wider signed type.
    return shader ? shader->GetKeywordSpace().Find(name) : -1;
}

uint32_t GetComputeKeywordCount(const ComputeShader* shader)
{
    return shader ? shader->GetKeywordSpace().GetKeywordCount() : 0;
}

int32_t GetComputeKeywordIndex(const ComputeShader* shader, core::string_ref name)
{
    return shader ? shader->GetKeywordSpace().Find(name) : -1;
}

ScriptingArrayPtr GetKeywords(const ScriptingKeywordSpace& self)
{
    const LocalKeywordSpace* space = self.Get();
    // A space that is gone counts as empty, so the loop doesn't touch the null pointer.
    const uint32_t count = space ? space->GetKeywordCount() : 0;
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().LocalKeyword, count);
    for (uint32_t i = 0; i < count; ++i)
        SetLocalKeyword(GetScriptingArrayElements<ScriptingLocalKeyword>(array)[i], space, space->GetNames()[i], i);
    return array;
}

dynamic_array<core::string> GetKeywordNames(const ScriptingKeywordSpace& self)
{
    const LocalKeywordSpace* space = self.Get();
    return space ? space->GetNames() : dynamic_array<core::string>();
}

uint32_t GetKeywordCountOfSpace(const ScriptingKeywordSpace& self)
{
    const LocalKeywordSpace* space = self.Get();
    return space ? space->GetKeywordCount() : 0;
}

// Fills `result` in every case. A name that the space lacks is kept, with kNoKeyword as its
// number. When the space is gone, null is stored in place of the old address, so later calls with
// this keyword fail in Get without a lookup.
void GetKeyword(const ScriptingKeywordSpace& self, core::string_ref name, ScriptingLocalKeyword& result)
{
    const LocalKeywordSpace* space = self.Get();
    SetLocalKeyword(result, space, name, space ? space->Find(name) : LocalKeywordSpace::kNoKeyword);
}

bool IsDynamic(const ScriptingLocalKeyword& self)
{
    const LocalKeywordSpace* space = self.space.Get();
    // IsEnabled checks the number against the set's width, so a number beyond it gives false
    // instead of reading past the words.
    return space && space->GetDynamicKeywords().IsEnabled(self.index);
}

bool IsOverridable(const ScriptingLocalKeyword& self)
{
    const LocalKeywordSpace* space = self.space.Get();
    return space && space->GetOverridableKeywords().IsEnabled(self.index);
}

LocalKeywordSpace::KeywordType GetKeywordType(const ScriptingKeywordSpace& self, uint32_t keyword)
{
    const LocalKeywordSpace* space = self.Get();
    // A space that is gone also gives kTypeUser; only the logged error tells the two cases apart.
    return space ? space->GetKeywordType(keyword) : LocalKeywordSpace::kTypeUser;
}

bool IsValid(const ScriptingKeywordSpace& self, uint32_t keyword)
{
    const LocalKeywordSpace* space = self.Get();
    // In a space of 3 keywords, 2 is valid and 3 is not. kNoKeyword fails too, since a space has
    // at most 65,535 keywords.
    return space && keyword < space->GetKeywordCount();
}

void BindLocalKeywords()
{
    Bind<&GetKeywordCount>(RENDERING "LocalKeyword::GetShaderKeywordCount", RENDERING "ShaderKeyword::GetKeywordCount");
    Bind<&GetKeywordIndex>(RENDERING "LocalKeyword::GetShaderKeywordIndex", RENDERING "ShaderKeyword::GetKeywordIndex");
    Bind<&GetComputeKeywordCount>(RENDERING "LocalKeyword::GetComputeShaderKeywordCount",
                                  RENDERING "ShaderKeyword::GetComputeShaderKeywordCount");
    Bind<&GetComputeKeywordIndex>(RENDERING "LocalKeyword::GetComputeShaderKeywordIndex",
                                  RENDERING "ShaderKeyword::GetComputeShaderKeywordIndex");

    BindInternalCall<&GetKeywords>(RENDERING "LocalKeywordSpace::GetKeywords_Injected");
    BindInternalCall<&GetKeywordNames>(RENDERING "LocalKeywordSpace::GetKeywordNames_Injected");
    BindInternalCall<&GetKeywordCountOfSpace>(RENDERING "LocalKeywordSpace::GetKeywordCount_Injected");
    BindInternalCall<&GetKeyword>(RENDERING "LocalKeywordSpace::GetKeyword_Injected");

    BindInternalCall<&IsDynamic>(RENDERING "LocalKeyword::IsDynamic_Injected");
    BindInternalCall<&IsOverridable>(RENDERING "LocalKeyword::IsOverridable_Injected");
    // These two are bound as members of LocalKeyword, yet take the space and the number separately
    // instead of the whole struct.
    BindInternalCall<&GetKeywordType>(RENDERING "LocalKeyword::GetKeywordType_Injected");
    BindInternalCall<&IsValid>(RENDERING "LocalKeyword::IsValid_Injected");
}

// Sets of keywords, which scripts only get while shaders are compiled: never in a player.

struct ScriptingKeywordSet
{
    const void* sets;
    const void* shader;
    const void* computeShader;
    int32_t index;
};

// Logs one error for each use, and a second one when `sets` is null. As it changes nothing, the
// calls that turn keywords on or off are bound straight to it.
void LogUnusableSet(const ScriptingKeywordSet& self)
{
    SubmitLogFormat(kError | kNoStackTrace, 0, __FILE__, __LINE__,
                    "ShaderKeywordSet cannot be used outside of IPreprocessShaders or IPreprocessComputeShaders.");
    if (!self.sets)
        SubmitLogFormat(kError | kNoStackTrace, 0, __FILE__, __LINE__,
                        "ShaderKeywordSet has been created manually. This is not supported. Operations on this object "
                        "will have no effect.");
}

bool AskUnusableSet(const ScriptingKeywordSet& self)
{
    LogUnusableSet(self);
    return false;
}

ScriptingArrayPtr GetEnabledKeywords(const ScriptingKeywordSet& self)
{
    LogUnusableSet(self);
    // An empty array, unlike null, can be looped over without a check.
    return scripting_array_new(GetCoreScriptingClasses().ShaderKeyword, 0);
}

void BindKeywordSets()
{
    // The scripts' further arguments don't matter.
    for (const char* name : {RENDERING "ShaderKeywordSet::IsGlobalKeywordEnabled_Injected",
                             RENDERING "ShaderKeywordSet::IsKeywordEnabled_Injected",
                             RENDERING "ShaderKeywordSet::IsKeywordNameEnabled_Injected"})
        BindInternalCall<&AskUnusableSet>(name);
    for (const char* name : {RENDERING "ShaderKeywordSet::EnableGlobalKeyword_Injected",
                             RENDERING "ShaderKeywordSet::DisableGlobalKeyword_Injected",
                             RENDERING "ShaderKeywordSet::EnableKeywordName_Injected",
                             RENDERING "ShaderKeywordSet::DisableKeywordName_Injected"})
        BindInternalCall<&LogUnusableSet>(name);
    BindInternalCall<&GetEnabledKeywords>(RENDERING "ShaderKeywordSet::GetEnabledKeywords_Injected");
}

// Nothing uses this object by name; constructing it during static initialization is what matters.
// The three groups bind different names, so their order is free.
const CoreInternalCalls s_Calls(
    []
    {
        BindGlobalKeywords();
        BindLocalKeywords();
        BindKeywordSets();
    });
} // namespace
