#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <map>

class Shader;

/// Knows all shaders of the game by their names, also by those that they had in older projects. A shader is loaded when
/// it is found.
///
///     Shader* shader = GetShaderNameRegistry().FindShader("Standard");
///
/// The list is part of the game's data. Main thread only.
class ShaderNameRegistry : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(ShaderNameRegistry, GlobalGameManager, 94)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    Shader* FindShader(core::string_ref name) const;
    /// The present name of a shader that once had this name. Empty when it still has it, or there is none.
    static core::string_ref GetPresentName(core::string_ref oldName);

    void AddShader(PPtr<Shader> shader, core::string_ref name);

private:
    struct ByInstanceID
    {
        bool operator()(const PPtr<Shader>& a, const PPtr<Shader>& b) const
        {
            return a.GetInstanceID() < b.GetInstanceID();
        }
    };
    /// The stored list.
    struct NameToObjectMap
    {
        static const char* GetTypeString() { return "NameToObjectMap"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer);

        std::map<PPtr<Shader>, core::string, ByInstanceID> m_ObjectToName;
    };
    struct NamedShader
    {
        core::string_ref name; ///< in the list
        PPtr<Shader> shader;
    };

    Shader* FindByPresentName(core::string_ref name) const;
    void RebuildIndex();

    NameToObjectMap m_Shaders;
    bool m_PreloadShaders = false;
    dynamic_array<NamedShader> m_Index; // by name
};

ShaderNameRegistry& GetShaderNameRegistry();
