/*
 * Loads a scene that holds one object of each removed class and an ordinary game object, then
 * checks the log and what was kept of each object. The class IDs 184 to 186 must match those in
 * the class declarations.
 */
#include "Modules/Substance/RemovedSubstances.h"
#include "GameData/Material.h"
#include "GameData/Scene.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Tests/Support/RenderingSystem.h"

using namespace GameData;

struct RemovedSubstancesTest : testing::Test, RenderingSystem
{
    template <class T>
    static T& FindOnly()
    {
        // Needs at least one loaded T, as an empty array has no back().
        return *FindAllObjects<T>().back();
    }
};

TEST_F(RemovedSubstancesTest, TheyLoadWithTheRestOfTheirFile)
{
    SerializedFile scene;
    scene.Add({.classID = 184, .className = "SubstanceArchive", .fields = {String("m_Name", "Rust", 0x80001)}});
    // Made as an ordinary material and then relabelled, so it has the usual material fields. The
    // render queue of 2500 is looked for after loading.
    StoredObject material = GameData::Material({.name = "Old", .renderQueue = 2500});
    material.classID = 185;
    material.className = "ProceduralMaterial";
    scene.Add(material);
    scene.Add({.classID = 186,
               .className = "ProceduralTexture",
               .fields = {String("m_Name", "Old_Diffuse", 0x80001), Int("m_ForcedFallbackFormat", 4),
                          Bool("m_DownscaleFallback", false), Bool("m_IsAlphaChannelOptional", false).Align()}});
    // Added after the three old objects, to show that they don't keep the rest of the file from
    // loading.
    AddGameObject(scene, "Lamp");
    LoadScene(scene);

    const std::string text = log.TakeText(), message = "Built-in support for Substance Designer materials has been";
    size_t count = 0;
    for (size_t i = text.find(message); i != std::string::npos; i = text.find(message, i + 1))
        ++count;
    // One message for each of the three objects.
    EXPECT_EQ(count, 3) << text;
    FindGameObject("Lamp");
    EXPECT_EQ(FindOnly<ProceduralMaterial>().GetCustomRenderQueue(), 2500);
    EXPECT_EQ(FindOnly<ProceduralTexture>().GetMipmapCount(), 0);
    EXPECT_EQ(FindOnly<SubstanceArchive>().GetName(), std::string("Rust"));
}
