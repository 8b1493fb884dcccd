/*
 * Makes VFXEventAttribute callable from scripts by binding native functions to names that begin
 * with ATTRIBUTE. The calls that create, destroy, initialise and copy are lambdas, while reading
 * and writing go through three small templates. BIND_KIND instantiates those for one value type
 * and joins string literals into their names, so a type takes one line in
 * BindVFXEventAttributeCalls.
 */
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/VFXCalls.h"
#include "Modules/VFX/Values/VFXEventAttribute.h"
#include "Runtime/Export/InternalCalls.h"

#define ATTRIBUTE "QuarnEngine.VFX.VFXEventAttribute::"

namespace
{
using Self = NativeReceiver<VFXEventAttribute>;

template <class T>
bool Has(Self self, FastPropertyName name)
{
    return self->Has<T>(name);
}
template <class T>
T Get(Self self, FastPropertyName name)
{
    return self->Get<T>(name);
}
// T may be a reference: for Vector2f it is const Vector2f&, so value refers to the caller's
// struct. The member picks its type from the argument.
template <class T>
void Set(Self self, FastPropertyName name, T value)
{
    self->Set(name, value);
}

// Structs are passed by their address, which the names of the calls tell by a suffix.
#define BIND_KIND(type, name, suffix, passed)                                                                          \
    BindInternalCall<&Has<type>>(ATTRIBUTE "Has" name);                                                                \
    BindInternalCall<&Get<type>>(ATTRIBUTE "Get" name suffix);                                                         \
    BindInternalCall<&Set<passed>>(ATTRIBUTE "Set" name suffix)
} // namespace

void BindVFXEventAttributeCalls()
{
    BindInternalCall(ATTRIBUTE "Internal_Create",
                     [] { return NewWithLabel<VFXEventAttribute>(kMemDefault, kMemDefault); });
    // Takes a plain pointer, which may be null; the lambda then does nothing.
    BindInternalCall(ATTRIBUTE "Internal_Destroy",
                     [](VFXEventAttribute* attribute)
                     {
                         if (attribute)
                             attribute->Release();
                     });
    BindInternalCall(ATTRIBUTE "Internal_InitFromAsset",
                     [](Self self, Required<VisualEffectAsset, "vfxAsset"> asset) { self->InitFromAsset(asset); });
    BindInternalCall(ATTRIBUTE "Internal_InitFromEventAttribute",
                     [](Self self, Required<VFXEventAttribute, "vfxEventAttribute"> source)
                     { self->InitFromEventAttribute(source); });
    BindInternalCall(ATTRIBUTE "CopyValuesFrom",
                     [](Self self, Required<VFXEventAttribute, "eventAttibute"> source) // spelt as scripts know it
                     { self->CopyValuesFrom(source); });
    BIND_KIND(bool, "Bool", "", bool);
    BIND_KIND(int32_t, "Int", "", int32_t);
    BIND_KIND(uint32_t, "Uint", "", uint32_t);
    BIND_KIND(float, "Float", "", float);
    // Gives HasVector2, GetVector2_Injected and SetVector2_Injected. Has carries no suffix, as no
    // struct goes through it.
    BIND_KIND(Vector2f, "Vector2", "_Injected", const Vector2f&);
    BIND_KIND(Vector3f, "Vector3", "_Injected", const Vector3f&);
    BIND_KIND(Vector4f, "Vector4", "_Injected", const Vector4f&);
    BIND_KIND(Matrix4x4f, "Matrix4x4", "_Injected", const Matrix4x4f&);
}
