#include "Host/ScriptingRuntime/Script.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "Host/ScriptingRuntime/Textures.h"

using namespace QuarnEngine;

namespace
{
/// There is one texture.
void CheckFormat()
{
    auto* textures =
        CallEngine<"QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", Array<Object*>*>(Type::Of<Texture>());
    Expect(textures->Length() == 1);
    auto* texture = static_cast<Texture*>((*textures)[0]);
    const GraphicsFormat format = GraphicsFormatUtility::GetFormat(texture);
    Expect(format == GraphicsFormat::kRGBA8_UNorm);
    Expect(GraphicsFormatUtility::GetFormatString(format) == "RGBA8 UNorm");
    Expect(GraphicsFormatUtility::HasAlphaChannel(format));
    Object::DestroyImmediate(texture);
    ExpectThrows<System::NullReferenceException>([=] { GraphicsFormatUtility::GetFormat(texture); });
}
const auto s_TextureCalls = Class<void>("Game.TextureCalls").StaticMethod("CheckFormat", &CheckFormat);
} // namespace
