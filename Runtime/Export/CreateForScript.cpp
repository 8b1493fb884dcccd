#include "Runtime/Export/CreateForScript.h"

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Mono/ScriptingWrappers.h"

void CreateNamedObjectForScript(const NativeTypeRecord& type, ScriptingObjectPtr wrapper, const core::string& name)
{
    auto* object = static_cast<NamedObject*>(Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
    object->Reset();
    object->AwakeFromLoad(kAwakeDefault);
    object->SetName(name.c_str());
    AttachManagedWrapper(wrapper, object);
}
