/*
 * Binds the projector's script properties. Writes to plain fields go through Projector::Set, which
 * corrects the values and reports the change.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Lighting/Projectors/Projector.h"
#include "Runtime/Shaders/Material.h"

#define PROJECTOR "QuarnEngine.Projector"

// The field is a template argument because the lambdas below capture nothing and so can't take it
// from a parameter.
template <auto kField>
static void BindField(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<Projector>().*kField)>;
    BindProperty<[](Projector& self) { return self.*kField; },
                 [](Projector& self, Value value) { self.Set(kField, value); }>(PROJECTOR, name);
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindField<&Projector::m_NearClipPlane>("nearClipPlane");
        BindField<&Projector::m_FarClipPlane>("farClipPlane");
        BindField<&Projector::m_FieldOfView>("fieldOfView");
        BindField<&Projector::m_AspectRatio>("aspectRatio");
        BindField<&Projector::m_Orthographic>("orthographic");
        BindField<&Projector::m_OrthographicSize>("orthographicSize");
        // Bound separately, since scripts see the mask as plain bits rather than as a BitField.
        BindProperty<[](Projector& self) { return self.m_IgnoreLayers.m_Bits; }, &Projector::SetIgnoreLayers>(
            PROJECTOR, "ignoreLayers");
        BindProperty<&Projector::GetMaterial, &Projector::SetMaterial>(PROJECTOR, "material");
    });
