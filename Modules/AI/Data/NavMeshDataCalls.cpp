/*
 * Lets scripts make NavMeshData objects and reach some of their fields. Create builds the native
 * object and ties it to the script's wrapper; the properties work on such an object directly, and
 * their setters just store the value.
 */
#include "Modules/AI/AICalls.h"
#include "Modules/AI/Data/NavMeshData.h"
#include "Runtime/Export/InternalCalls.h"

#define DATA "QuarnEngine.AI.NavMeshData"

static void Create(ScriptingObjectPtr wrapper, int32_t agentTypeID)
{
    const NativeTypeRecord& type = NavMeshData::GetClassType();
    auto* data = static_cast<NavMeshData*>(Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
    // The agent type comes after Reset, so that the defaults cannot overwrite it, and before the
    // object is awoken.
    data->Reset();
    data->m_AgentTypeID = agentTypeID;
    AttachManagedWrapper(wrapper, data);
    data->AwakeFromLoad(kAwakeInstantiated);
}

void BindNavMeshDataCalls()
{
    using D = NavMeshData;
    BindInternalCall<&Create>(DATA "::Internal_Create");
    // Has no setter, so scripts can read the box through this property but not change it.
    BindProperty<[](D& self) { return self.m_SourceBounds; }>(DATA, "sourceBounds");
    BindProperty<[](D& self) { return self.m_Position; },
                 [](D& self, const Vector3f& position) { self.m_Position = position; }>(DATA, "position");
    BindProperty<[](D& self) { return self.m_Rotation; },
                 [](D& self, const Quaternionf& rotation) { self.m_Rotation = rotation; }>(DATA, "rotation");
    BindProperty<&D::HasHeightMeshData>(DATA, "hasHeightMeshData");
    BindInternalCall(DATA "::get_buildSettings_Injected", [](D& self, NavMeshBuildSettings& settings)
                     { CopyToScript(settings, self.m_NavMeshBuildSettings); });
    // Needs no NavMeshData, so it is bound under the name of the settings' own script type.
    BindInternalCall("QuarnEngine.AI.NavMeshBuildSettings::InternalValidationReport_Injected",
                     [](const NavMeshBuildSettings& settings, const AABB& bounds)
                     { return InternalValidationReport(settings, bounds); });
}
