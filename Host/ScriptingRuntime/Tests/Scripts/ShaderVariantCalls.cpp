/*
 * Warms up shader variants, first those in a collection and then a whole shader. Both functions
 * need a shader called "Lamp" that Shader::Find can return.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Shaders.h"

using namespace QuarnEngine;

namespace
{
constexpr int32_t kAlways = 0;

struct VertexAttribute
{
    int32_t attribute, format, dimension, stream;
};
const auto s_VertexAttribute = Class<VertexAttribute>("Game.VertexAttribute");

/// The shader has the keywords "BRIGHT" and "WARM".
void WarmUpTheBrightOne()
{
    Shader* lamp = Shader::Find("Lamp");
    auto* collection = New<ShaderVariantCollection>();
    auto* bright = Array<String*>::New({String::New("BRIGHT")});
    // A variant is its shader, pass type and keywords together. Adding the same one again returns
    // false and leaves the count at 1.
    Expect(collection->Add(lamp, kAlways, bright) && !collection->Add(lamp, kAlways, bright));
    Expect(collection->GetVariantCount() == 1 && !collection->IsWarmedUp());

    // Positions, colours in a stream of their own, and what no vertex has.
    auto* attributes = Array<VertexAttribute>::New({{0, 0, 3, 0}, {3, 2, 4, 1}, {99, 0, 3, 0}, {4, 0, 2, 77}});
    // The engine takes the address of the pointer to the array, hence the extra &. Unusable
    // attributes must not make the call throw.
    CallEngine<"QuarnEngine.Experimental.Rendering.ShaderWarmup::WarmupShaderFromCollection_Injected">(collection, lamp,
                                                                                                       &attributes);
    collection->WarmUp();
    Expect(collection->IsWarmedUp());
}

void WarmUpAll()
{
    // A variable is needed because its address is passed: the address is valid, the array behind
    // it is null.
    Array<VertexAttribute>* none = nullptr;
    CallEngine<"QuarnEngine.Experimental.Rendering.ShaderWarmup::WarmupShader_Injected">(Shader::Find("Lamp"), &none);
}

const auto s_ShaderVariantCalls = Class<void>("Game.ShaderVariantCalls")
                                      .StaticMethod("WarmUpTheBrightOne", &WarmUpTheBrightOne)
                                      .StaticMethod("WarmUpAll", &WarmUpAll);
} // namespace
