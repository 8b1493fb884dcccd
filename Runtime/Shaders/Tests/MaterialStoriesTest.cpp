/*
 * Tells random stories of changes to two materials and keeps, beside each, a plain list of the
 * values it should have by then. Begin sets the stage afresh; Change alters one material and its
 * list, while ChangeWhatAllShare alters textures, shaders and global state. At the end
 * FindDifference compares each material with others made from the list, cloned, copied or mixed,
 * by way of the text from Describe. List and material must stay in step: a change with a side
 * effect on the material has to be written into the list, too.
 */
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "TestFolders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/StoryCast.h"

#include <array>

// Materials change, as do their textures, their shaders, and what is global. In the end they look as if they had been
// made like that.

namespace
{
struct MaterialStoriesTest;
using Stage = MaterialStoriesTest;
using Pixel = OffscreenDevice::Pixel;

constexpr int kWidth = 13; ///< of the picture: what Swatches.glsl shows

/// One of the things that change: from 0, which is what a new material has, up to `count`.
struct Property
{
    // Values stay below count: the 2 of "shader" allows 0 and 1, which are the IDs 1 and 2 in the
    // file. A setter must work whatever value came before, since stories pick them in any order.
    const char* name;
    int count;
    void (*set)(Stage& stage, Material& material, int value);
};

Shader* GetShaderOf(int32_t id)
{
    // Looked up each time and not kept, because a story may unload the asset between two steps.
    return GetStoredAsset<Shader>("assets", id);
}
Texture* GetStoredTexture()
{
    return GetStoredAsset<Texture>("assets", 3); // behind the shaders
}

void SetShader(Stage& stage, Material& material, int value);
/// A value that no shader declares. It hides what is global, and can't be taken away.
void SetSun(Stage&, Material& material, int value)
{
    if (value)
        material.SetVector(FastPropertyName("_Sun"), {0, 0, 0.3F * float(value), 1});
}
template <int kSlot>
void SetTexture(Stage& stage, Material& material, int value);

void SetKeyword(Material& material, const char* name, int value)
{
    if (value)
        material.EnableKeyword(name);
    else
        material.DisableKeyword(name);
}

// The order counts. MakeAnew goes from top to bottom, so the shader comes first: setting it later
// would drop the queue, the render type and the sun. The entries from "colour" to "height" are the
// numbers that FindDifference puts back as one range, so a new number belongs between them.
constexpr Property kProperties[] = {
    {"shader", 2, &SetShader},
    {"queue", 3,
     [](Stage&, Material& material, int value) { material.SetCustomRenderQueue(value ? value * 1000 : -1); }},
    {"render type", 2,
     [](Stage&, Material& material, int value) { material.SetOverrideTag("RenderType", value ? "Fog" : ""); }},
    {"texture", 6, &SetTexture<0>},
    {"cover", 6, &SetTexture<1>},
    {"colour", 3,
     [](Stage&, Material& material, int value) {
         material.SetColor(FastPropertyName("_Color"), {0.2F + 0.3F * float(value), 0.4F, 0.6F, 1});
     }},
    {"wind", 3,
     [](Stage&, Material& material, int value)
     { material.SetColorComponent(FastPropertyName("_Wind"), 1, 0.2F + 0.3F * float(value)); }},
    {"blue of the wind", 3,
     [](Stage&, Material& material, int value)
     { material.SetColorComponent(FastPropertyName("_Wind"), 2, 0.3F + 0.2F * float(value)); }},
    {"glow", 3,
     [](Stage&, Material& material, int value)
     { material.SetFloat(FastPropertyName("_Glow"), 0.3F + 0.2F * float(value)); }},
    {"count", 3, [](Stage&, Material& material, int value) { material.SetInt(FastPropertyName("_Count"), 2 + value); }},
    {"channels", 3,
     [](Stage&, Material& material, int value)
     { material.SetFloat(FastPropertyName("_Channels"), float(15 - value)); }},
    {"tiling", 3,
     [](Stage&, Material& material, int value)
     {
         // The y scale is handed back as it is, because it belongs to "height"; writing 1 here
         // would make the result hang on the order of the changes.
         const FastPropertyName texture("_MainTex");
         material.SetTextureScale(texture, {1 + float(value), material.GetTextureScaleAndOffset(texture).y});
     }},
    {"offset", 3,
     [](Stage&, Material& material, int value) {
         material.SetTextureOffset(FastPropertyName("_MainTex"), {0, float(value)});
     }},
    {"height", 3,
     [](Stage&, Material& material, int value)
     { material.SetTextureScaleOffsetComponent(FastPropertyName("_MainTex"), 1, 1 + 0.5F * float(value)); }},
    {"BRIGHT", 2, [](Stage&, Material& material, int value) { SetKeyword(material, "BRIGHT", value); }},
    {"FROST", 2, [](Stage&, Material& material, int value) { SetKeyword(material, "FROST", value); }},
    {"OTHER", 2, [](Stage&, Material& material, int value) { SetKeyword(material, "OTHER", value); }},
    {"instancing", 2, [](Stage&, Material& material, int value) { material.SetEnableInstancingVariants(value != 0); }},
    {"passes", 2,
     [](Stage&, Material& material, int value) { material.SetShaderPassEnabled(GetShaderTagID("Lamp"), value == 0); }},
    {"baked light", 3,
     [](Stage&, Material& material, int value)
     {
         material.SetLightmapFlags(uint32_t(4 - value));
         material.SetDoubleSidedGI(value == 1);
     }},
    {"own sun", 3, &SetSun},
};

constexpr size_t kShader = FindProperty(kProperties, "shader"), kQueue = FindProperty(kProperties, "queue"),
                 kRenderType = FindProperty(kProperties, "render type"),
                 kFirstTexture = FindProperty(kProperties, "texture"),
                 kSecondTexture = FindProperty(kProperties, "cover"),
                 kFirstNumber = FindProperty(kProperties, "colour"), kLastNumber = FindProperty(kProperties, "height"),
                 kPasses = FindProperty(kProperties, "passes"), kSun = FindProperty(kProperties, "own sun");

// A material and its list, which goes by place in kProperties. All 0 describes a new material.
struct Member
{
    PPtr<Material> material;
    std::array<int, std::size(kProperties)> values = {};
};

struct MaterialStoriesTest : testing::Test, RenderingSystem
{
    MaterialStoriesTest() : RenderingSystem(kWidth, 1)
    {
        GameData::SerializedFile file;
        // The order gives the IDs that GetShaderOf and GetStoredTexture use: Swatches is 1,
        // FewSwatches 2 and the texture 3.
        for (const char* name : {"Swatches", "FewSwatches"})
        {
            GameData::StoredObject shader = GameData::Shader(
                GameData::ReadShaderFile(std::string(TEST_SOURCE_FOLDER "/Runtime/Shaders/Tests/") + name + ".shader"));
            shader["m_ParsedForm"]["m_SubShaders"][size_t(0)]["m_LOD"] = 200; // the plain one is behind it
            file.Add(shader);
        }
        file.Add(GameData::Texture2D({.name = "Stored", .width = 1, .height = 1, .pixels = "\x30\x60\x90\xC0"}));
        folder.Write("assets", file.Bytes());
    }

    /// Whatever there was goes.
    void Begin()
    {
        for (Member& member : members)
            if (Material* const material = member.material)
                DestroyObjectHighLevel(material);
        members = {};
        for (size_t i = 0; i < textures.size(); ++i)
            MakeTexture(i, 8);
        // Global state outlives a story, so what ChangeWhatAllShare may have left is undone here;
        // otherwise a story would depend on those told before it.
        Shader::SetGlobalMaximumLOD(INT32_MAX);
        GetGlobalShaderProperties().sheet.Clear();
        GetGlobalKeywordSpace().DisableKeyword("FROST", GetGlobalShaderProperties().keywords);
        GetGlobalKeywordSpace().DisableKeyword("SOFT", GetGlobalShaderProperties().keywords);
        for (Member& member : members)
            member.material = &MakeAnew(member);
    }

    /// A texture, one that was sampled before, and two to draw into.
    void MakeTexture(size_t index, int size)
    {
        if (Texture* const old = textures[index])
            DestroyObjectHighLevel(old);
        if (index < 2)
            textures[index] = MakeObject<Texture2D>();
        else
        {
            auto* const texture = MakeObject<RenderTexture>();
            texture->Reset();
            texture->AwakeFromLoad(kAwakeInstantiated);
            textures[index] = texture;
        }
        SetSize(index, size);
    }
    // Keeps the object and changes its size, so materials keep the texture and have to notice the
    // new width.
    void SetSize(size_t index, int size)
    {
        Texture* const texture = textures[index];
        if (index < 2)
        {
            auto& flat = static_cast<Texture2D&>(*texture);
            flat.InitTexture(size, 8, kTextureFormatRGBA32);
            // One value all over, so only the size can change the look. With a size of 8 that is 8
            // * 8 * 4 = 256 bytes.
            memset(flat.GetElementData(0, Texture::kToWrite).data, index == 0 ? 0x80 : 0xC0, size_t(size) * 8 * 4);
            flat.UploadToGfxDevice();
            return;
        }
        auto& target = static_cast<RenderTexture&>(*texture);
        // The size is fixed once the texture is created, so it is released first.
        target.Release();
        target.SetWidth(size);
        target.SetHeight(16);
        target.Create();
        RenderTexture::SetActive(&target);
        GetGfxDevice()->Clear(kGfxClearColor, {0.2F * float(index), 0, 1, 1}, 1, 0);
        // Else whatever is drawn next would go into the texture, while Describe reads the window.
        window.Activate();
    }

    // The caller owns the result: Begin keeps it as a member's material, and compare destroys it.
    Material& MakeAnew(const Member& member)
    {
        Material& material = *Material::CreateMaterial(*GetShaderOf(1), 0); // which saves all of the values
        for (size_t i = 0; i < std::size(kProperties); ++i)
            kProperties[i].set(*this, material, member.values[i]);
        return material;
    }

    void Change(ToldStory& story);
    void ChangeWhatAllShare(ToldStory& story);

    // Puts into words all that is compared: the pixels, and state that they may not show, such as
    // the queue and the keywords. It draws, so it also serves as a step of a story.
    std::string Describe(Material& material)
    {
        ForgetDestroyedTextures(); // as each camera does
        GetGfxDevice()->Clear(kGfxClearAll, {0, 0, 0, 0}, 1, 0);
        // If the pass can't be set the picture stays clear, and that counts as its look.
        if (material.SetPass(0) != Material::kCannotBeSet)
            GetGfxDevice()->DrawProcedural(kPrimitiveTriangles, 3, 1);
        std::string text;
        for (int i = 0; i < kWidth; ++i)
        {
            const Pixel pixel = window.GetPixel(i, 0);
            text += core::Format(" %d:%02x%02x%02x%02x", i, pixel[0], pixel[1], pixel[2], pixel[3]).c_str();
        }
        text += core::Format(" queue %d, type %s, keywords", material.GetActualRenderQueue(),
                             material.GetTag("RenderType", false, "none").c_str())
                    .c_str();
        dynamic_array<core::string> keywords = material.GetShaderKeywords();
        // Two materials may have turned on the same keywords in a different order, which is no
        // difference.
        std::sort(keywords.begin(), keywords.end());
        for (const core::string& keyword : keywords)
            text += std::string(" ") + keyword.c_str();
        return text + (material.GetShaderPassEnabled(GetShaderTagID("Lamp")) ? ", all passes" : ", no lamp") +
               core::Format(", baked %d %d", int(material.GetLightmapFlags()), material.GetDoubleSidedGI()).c_str();
    }
    std::string FindDifference();

    std::array<Member, 2> members;
    std::array<PPtr<Texture>, 4> textures;
};

void SetShader(Stage& stage, Material& material, int value)
{
    material.SetShader(GetShaderOf(value + 1));
}

template <int kSlot>
void SetTexture(Stage& stage, Material& material, int value)
{
    const size_t count = stage.textures.size();
    // 0 is none, 1 to 4 are textures 0 to 3 of the stage, and 5 is more than the count of 4 and
    // gives the stored one.
    Texture* const texture = value == 0              ? nullptr
                             : size_t(value) > count ? GetStoredTexture()
                                                     : static_cast<Texture*>(stage.textures[size_t(value - 1)]);
    material.SetTexture(FastPropertyName(kSlot == 0 ? "_MainTex" : "_Cover"), texture);
}

void MaterialStoriesTest::Change(ToldStory& story)
{
    const int index = story.Pick(int(members.size()));
    const size_t property = size_t(story.Pick(int(std::size(kProperties))));
    // The sun can't be taken away, so 0 becomes 1 for it; otherwise the list would say there is
    // none while the material kept the old one.
    const int value = std::max(story.Pick(kProperties[property].count), int(property == kSun));
    story.Tell("%s of material %d becomes %d", kProperties[property].name, index, value);
    Member& member = members[size_t(index)];
    member.values[property] = value;
    if (property == kShader) // which brings its own
        member.values[kQueue] = member.values[kRenderType] = member.values[kSun] = 0;
    kProperties[property].set(*this, *member.material, value);
}

void MaterialStoriesTest::ChangeWhatAllShare(ToldStory& story)
{
    static const FastPropertyName s_Weather("_Weather"), s_Sun("_Sun"), s_Color("_Color");
    GlobalShaderProperties& global = GetGlobalShaderProperties();
    const size_t texture = size_t(story.Pick(int(textures.size())));
    switch (story.Pick(10))
    {
    case 0:
    {
        const int size = 8 << story.Pick(3);
        story.Tell("texture %zu becomes %d wide", texture, size);
        return SetSize(texture, size);
    }
    case 1:
        story.Tell("texture %zu is destroyed, and made anew", texture);
        // A list holds the texture's index plus 1: when texture 2 goes, each slot with 3 becomes
        // 0. The new texture isn't put into the materials.
        for (Member& member : members)
            for (const size_t slot : {kFirstTexture, kSecondTexture})
                if (member.values[slot] == int(texture) + 1)
                    member.values[slot] = 0;
        return MakeTexture(texture, 8);
    case 2:
        story.Tell("texture %zu is the weather", texture);
        return global.sheet.SetTexture(s_Weather, textures[texture]);
    case 3:
        story.Tell("the sun and a colour are global");
        global.sheet.SetVector(s_Color, {1, 1, 0, 1}); // materials have their own
        return global.sheet.SetVector(s_Sun, {1, story.Toss() ? 1.0F : 0.5F, 0, 1});
    case 4:
    {
        // FROST can also be on in a material itself, which must keep it when it goes off for
        // everybody; SOFT is only changed globally here.
        const char* const keyword = story.Toss() ? "FROST" : "SOFT";
        const bool isOn = story.Toss();
        story.Tell("%s is %s for everybody", keyword, isOn ? "on" : "off");
        GlobalKeywordSpace& space = GetGlobalKeywordSpace();
        if (isOn)
            space.EnableKeyword(space.FindOrCreateAndNotify(keyword, &global.keywords), global.keywords);
        else
            space.DisableKeyword(keyword, global.keywords);
        return;
    }
    case 5:
    {
        // The lists stay as they are: the asset is still in the file, and materials must find it
        // again. The same goes for the stored texture.
        const int id = 1 + story.Pick(2);
        story.Tell("shader %d is unloaded", id - 1);
        return UnloadAsset(GetShaderOf(id));
    }
    case 6:
        story.Tell("the stored texture is unloaded");
        return UnloadAsset(GetStoredTexture());
    case 7:
    {
        // 100 is less than the 200 of the first subshader, so the plain one behind it is drawn;
        // INT32_MAX shuts out none.
        const bool isPlain = story.Toss();
        story.Tell("all shaders are %s", isPlain ? "plain" : "at their best");
        return Shader::SetGlobalMaximumLOD(isPlain ? 100 : INT32_MAX);
    }
    case 8:
        story.Tell("a frame is drawn");
        // Takes hold of the data as a renderer does, without drawing. Each reference is given back
        // at once, or the data would never be freed.
        for (Member& member : members)
            member.material->AcquireSharedMaterialData()->Release();
        return;
    default:
        story.Tell("all are seen");
        for (Member& member : members)
            Describe(*member.material);
    }
}

std::string MaterialStoriesTest::FindDifference()
{
    std::string difference;
    for (Member& member : members)
    {
        Material& material = *member.material;
        const std::string seen = Describe(material);
        // Keeps just the first difference, but destroys each material it is given, except the one
        // under test, so the others can be compared only once.
        const auto compare = [&](const char* what, Material& other)
        {
            const std::string now = Describe(other);
            if (difference.empty() && now != seen)
                difference = std::string(what) + " looks different:\n" + seen + "\n" + now;
            if (&other != &material)
                DestroyObjectHighLevel(&other);
        };
        // Drawing must not itself change the look.
        compare("it, a second time,", material);
        compare("one that is made anew", MakeAnew(member));
        compare("what a renderer has as its own",
                *Material::InstantiateForOwner(&material, *material.GetShader(), true));
        Material &clone = *CloneObject(material), &copy = *Material::CreateMaterialCopy(material, 0),
                 &mixed = *Material::CreateMaterialCopy(material, 0);
        // No shader declares the sun, so these aren't relied on to bring it along; it is set again
        // where the list has one.
        for (Material* const saved : {&clone, &copy, &mixed})
            SetSun(*this, *saved, member.values[kSun]);
        compare("its clone", clone);
        compare("its copy", copy);
        const Member& partner = members[&member == &members[0]];
        // Both ends are the partner, so mixed takes on its numbers whatever the 0.5. A sun that
        // came with them could not be taken away again if the list has 0, so the mix is left out
        // when only the partner has one.
        if (member.values[kSun] != 0 || partner.values[kSun] == 0)
            mixed.Lerp(*partner.material, *partner.material, 0.5F);
        mixed.SetColor(FastPropertyName("_Wind"), {0.1F, 0, 0, 0.4F}); // the properties are its other two numbers
        // Only the numbers and the sun are put back, so textures, keywords and tags must have come
        // through the mix unchanged.
        for (size_t i = kFirstNumber; i <= kLastNumber; ++i)
            kProperties[i].set(*this, mixed, member.values[i]);
        SetSun(*this, mixed, member.values[kSun]);
        compare("one that was like another for a moment", mixed);
        // Nothing is set afterwards: the copying has to bring everything, the sun and the queue
        // included.
        Material& other = *Material::CreateMaterial(*material.GetShader(), 0);
        other.CopyPropertiesFromMaterial(material);
        compare("one that takes over its properties", other);
        Material& similar = *Material::CreateMaterial(*material.GetShader(), 0);
        // On before the copying, so that it has to be turned off again when the source is without
        // BRIGHT.
        similar.EnableKeyword("BRIGHT");
        similar.CopyMatchingPropertiesFromMaterial(material);
        for (const size_t own : {kRenderType, kPasses, kSun}) // which are no such properties
            kProperties[own].set(*this, similar, member.values[own]);
        compare("one that takes over what it has, too,", similar);
    }
    return difference;
}
} // namespace

TEST_F(MaterialStoriesTest, LookAsIfMadeLikeThat)
{
    TellStories({.count = 200, .length = 20},
                [this](ToldStory& story)
                {
                    Begin();
                    while (story.NextStep())
                        if (story.Pick(3) == 0)
                            ChangeWhatAllShare(story);
                        else
                            Change(story);
                    // A statement of its own, because the operands of + have no fixed order, and
                    // the log has to be read after the drawing to hold its messages.
                    const std::string difference = FindDifference();
                    return difference + log.TakeText();
                });
}
