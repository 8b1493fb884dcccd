#pragma once

#include "Modules/TextRendering/FontImpl.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Core/UTF16String.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

/// Starts what texts need, with a font whose letters are known.
struct TextSystem : RenderingSystem
{
    using RenderingSystem::RenderingSystem;

    /// A dynamic one, from a font file that the machine has.
    static Font& MakeFont(const char* file = "LiberationSans-Regular.ttf", int32_t size = 16)
    {
        Font& font = *MakeObject<Font>();
        font.Reset();
        font.SetName("Sans");
        Texture2D* texture = CreateEngineObject<Texture2D>();
        Material* material = Material::CreateMaterial(AddEngineShader("Font"), 0);
        material->SetTexture(FastPropertyName("_MainTex"), texture);
        font.SetTexture(texture);
        font.SetDefaultMaterial(material);
        font.SetFontSize(size);
        font.GetImpl().MakeDynamic();
        EXPECT_TRUE(font.GetImpl().LoadFontDataFromFile(core::string("/usr/share/fonts/truetype/liberation2/") + file));
        font.GetImpl().ReplaceFontNames({"Liberation Sans"});
        font.AwakeFromLoad(kAwakeDefault);
        return font;
    }

    static bool Cache(Font& font, const char* text, int32_t size = 0, int32_t style = 0)
    {
        const UTF16String units{core::string_ref(text)};
        return font.GetImpl().CacheFontForText(units.GetText(), units.GetLength(), size, style);
    }
};
