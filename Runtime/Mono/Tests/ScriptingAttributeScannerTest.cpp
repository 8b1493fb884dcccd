/*
 * Scans the classes of a test assembly for attributes and turns the findings into one text, so
 * that order, grouping and contents are compared at once. A filter holds the places to look in and
 * the attribute classes to look for. The scanner takes it together with a class or a whole image,
 * and each call of Next gives the attributes of one class found at one place, until it returns
 * null.
 */
#include "Runtime/Mono/ScriptingAttributeScanner.h"

#include "Runtime/Mono/Scripting.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
using Filter = ScriptingAttributeFilter;

struct ScriptingAttributeScannerTest : testing::Test, ScriptingSystem
{
    // Base classes are constructed before members, so ScriptingSystem is ready when the assembly
    // is opened.
    const ScriptingImagePtr image =
        trenox_assembly_get_image(trenox_domain_assembly_open(scripting_domain_get(), "Pottery.dll"));

    ScriptingClassPtr Find(const char* name) { return scripting_image_class_from_name(image, "Pottery", name); }

    // The expected texts name Seal before Mark and Bell before Mark, which is also the order of
    // adding here.
    Filter MakeFilter(uint32_t places)
    {
        Filter filter(places);
        for (const char* name : {"Seal", "Bell", "Mark"})
            filter.Add(Find(name));
        return filter;
    }

    /// "Class.Method:Attribute(text)", one after another.
    std::string Describe(ScriptingAttributeScanner&& scanner)
    {
        std::string all;
        while (ScriptingAttributeList* found = scanner.Next())
        {
            all += scripting_class_get_name(found->GetClass());
            // A list found on the class itself has no method, so its entry reads "Bowl:Seal"
            // without a dot.
            if (found->GetMethod())
                all += std::string(".") + scripting_method_get_name(found->GetMethod());
            all += std::string(":") + scripting_class_get_name(found->GetAttributeClass());
            // The field is looked up anew for each list, as the attribute class changes between
            // them. Attributes whose text is null add no parentheses.
            const ScriptingFieldAccessor text(found->GetAttributeClass(), "text");
            for (uint32_t i = 0; i < found->Count(); ++i)
                if (const ScriptingObjectPtr string = text.GetObject(*found, i))
                    all +=
                        "(" +
                        std::string(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(string)).c_str()) +
                        ")";
            all += " ";
        }
        // Asking again after the end must still give null.
        EXPECT_EQ(scanner.Next(), nullptr);
        return all;
    }
};
} // namespace

TEST_F(ScriptingAttributeScannerTest, GoesFromClassToMethodsAndOn)
{
    const ScriptingClassPtr painted = Find("PaintedBowl");
    EXPECT_EQ(Describe({painted, MakeFilter(Filter::kClasses)}), "PaintedBowl:Mark(clay)(glaze) ");
    EXPECT_EQ(Describe({painted, MakeFilter(Filter::kMethods)}), "PaintedBowl.Pour:Bell PaintedBowl.Pour:Mark(water) ");
    // With base methods, Ring is reported under the class that was scanned, although the image
    // scan below lists it under Bowl.
    EXPECT_EQ(Describe({painted, MakeFilter(Filter::kMethods | Filter::kBaseMethods)}),
              "PaintedBowl.Pour:Bell PaintedBowl.Pour:Mark(water) PaintedBowl.Ring:Bell ");
    // Without base methods Ring appears once, and each class comes before its own methods.
    EXPECT_EQ(Describe({image, MakeFilter(Filter::kClasses | Filter::kMethods)}),
              "Bowl:Seal Bowl:Mark(clay)(glaze) Bowl.Ring:Bell PaintedBowl:Mark(clay)(glaze) PaintedBowl.Pour:Bell "
              "PaintedBowl.Pour:Mark(water) ");
}

TEST_F(ScriptingAttributeScannerTest, AttributesThatCannotBeMadeAreLoggedAndNotCounted)
{
    CapturedLog log;
    ScriptingAttributeScanner scanner(Find("CrackedBowl"), Filter(Filter::kClasses, Find("Flaw")));
    // The list is still handed out although its only attribute failed, so callers have to expect a
    // count of 0.
    ScriptingAttributeList* found = scanner.Next();
    ASSERT_TRUE(found);
    EXPECT_EQ(found->Count(), 0u);
    EXPECT_NE(log.GetText().find("The flaw shows."), std::string::npos) << log.GetText();
}
