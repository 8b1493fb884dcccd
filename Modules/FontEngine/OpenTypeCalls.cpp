/*
 * Binds the font engine's script methods for layout tables, substitutions, positions and kerning
 * to native functions, and converts the records they exchange. ScriptForm tells how a native type
 * looks in a script: plain types are copied, while those with texts or lists get references to new
 * scripting objects. Put stores one value in that form and ToArray a whole list, each calling the
 * other for lists within lists. Records reach a script in a new array, or in two steps: a
 * gathering call reports a count, then Fetch fills an array that the script supplies.
 */
#include "Modules/FontEngine/FontEngineCalls.h"
#include "Modules/FontEngine/OpenTypeLayout.h"
#include "Runtime/Export/InternalCalls.h"

// A macro, since the compiler joins neighbouring literals, and so makes one full name of the class
// and the method.
#define ENGINE "QuarnEngine.TextCore.LowLevel.FontEngine"

using namespace FontEngine;
using GlyphList = std::span<const uint32_t>;

// Pairs native types with the names of script classes. ToArray asks for the class of its elements
// when it makes an array.
FONT_ENGINE_CLASS(OTL_Script, "OTL_Script")
FONT_ENGINE_CLASS(OTL_Language, "OTL_Language")
FONT_ENGINE_CLASS(OTL_Feature, "OTL_Feature")
FONT_ENGINE_CLASS(OTL_Lookup, "OTL_Lookup")
FONT_ENGINE_CLASS(SingleSubstitutionRecord, "SingleSubstitutionRecord")
FONT_ENGINE_CLASS(MultipleSubstitutionRecord, "MultipleSubstitutionRecord")
FONT_ENGINE_CLASS(AlternateSubstitutionRecord, "AlternateSubstitutionRecord")
FONT_ENGINE_CLASS(LigatureSubstitutionRecord, "LigatureSubstitutionRecord")
FONT_ENGINE_CLASS(GlyphIDSequence, "GlyphIDSequence")
FONT_ENGINE_CLASS(SequenceLookupRecord, "SequenceLookupRecord")
FONT_ENGINE_CLASS(ContextualSubstitutionRecord, "ContextualSubstitutionRecord")
FONT_ENGINE_CLASS(ChainingContextualSubstitutionRecord, "ChainingContextualSubstitutionRecord")
FONT_ENGINE_CLASS(GlyphPairAdjustmentRecord, "GlyphPairAdjustmentRecord")
FONT_ENGINE_CLASS(MarkToBaseAdjustmentRecord, "MarkToBaseAdjustmentRecord")
FONT_ENGINE_CLASS(MarkToMarkAdjustmentRecord, "MarkToMarkAdjustmentRecord")

// --- Records on their way to scripts, which have objects in place of texts and lists ---

namespace
{
// The form of types that look the same on both sides, which are assigned as a whole. A type that
// owns a text or a list needs a specialization, or its native pointers would end up in the
// script's memory.
template <class T>
struct ScriptForm
{
    using Type = T;
    static void Store(Type& slot, const T& value) { slot = value; }
};
// T can't be deduced from the slot, whose type is nested in ScriptForm<T>, so the value decides
// the form.
template <class T>
void Put(typename ScriptForm<T>::Type& slot, const T& value)
{
    ScriptForm<T>::Store(slot, value);
}

// An empty list gives an array of length 0. Elements are written at the stride of
// ScriptForm<T>::Type, so this type has to match the layout of the script's struct.
template <class T>
ScriptingArrayPtr ToArray(const dynamic_array<T>& list)
{
    const ScriptingArrayPtr array = scripting_array_new(GetScriptingClassOf<T>(), list.size());
    // The elements are asked for anew at each step, so no pointer to them is kept across Put,
    // which may create further objects.
    for (size_t i = 0; i < list.size(); ++i)
        Put(GetScriptingArrayElements<typename ScriptForm<T>::Type>(array)[i], list[i]);
    return array;
}

template <>
struct ScriptForm<core::string>
{
    using Type = ScriptingStringPtr;
    static void Store(Type& slot, const core::string& text)
    {
        // The slot may lie inside a scripting array, so the reference is stored through the
        // runtime's function instead of by assignment.
        StoreScriptingReference(&slot, scripting_string_new(text));
    }
};
// Lists nest through this form: ToArray puts each element, and an element with a list of its own
// comes back here.
template <class T>
struct ScriptForm<dynamic_array<T>>
{
    using Type = ScriptingArrayPtr;
    static void Store(Type& slot, const dynamic_array<T>& list) { StoreScriptingReference(&slot, ToArray(list)); }
};

// Finds a field's script type from the pointer to the member, so that a form needs to name nothing
// but its fields.
template <auto kField>
struct FieldOf;
// The pointer's type, T Record::*, gives away both the record and the type of the field.
template <class Record, class T, T Record::*kField>
struct FieldOf<kField>
{
    using Type = typename ScriptForm<T>::Type;
};

/// A record of several fields.
template <class Record, auto kFirst, auto kSecond>
struct PairForm
{
    // The script's struct must have the same two fields in the same order, as this is written
    // straight into its memory.
    struct Type
    {
        typename FieldOf<kFirst>::Type first;
        typename FieldOf<kSecond>::Type second;
    };
    // Each field picks the form for its own type, so a number is copied while a list becomes an
    // array.
    static void Store(Type& slot, const Record& record)
    {
        Put(slot.first, record.*kFirst);
        Put(slot.second, record.*kSecond);
    }
};
template <>
struct ScriptForm<OTL_Language> : PairForm<OTL_Language, &OTL_Language::tag, &OTL_Language::featureIndexes>
{
};
// The deepest nesting here: an array of scripts holds arrays of languages, and these hold arrays
// of feature indexes.
template <>
struct ScriptForm<OTL_Script> : PairForm<OTL_Script, &OTL_Script::tag, &OTL_Script::languages>
{
};
template <>
struct ScriptForm<OTL_Feature> : PairForm<OTL_Feature, &OTL_Feature::tag, &OTL_Feature::lookupIndexes>
{
};
template <>
struct ScriptForm<MultipleSubstitutionRecord>
    : PairForm<MultipleSubstitutionRecord, &MultipleSubstitutionRecord::targetGlyph,
               &MultipleSubstitutionRecord::substituteGlyphs>
{
};
template <>
struct ScriptForm<AlternateSubstitutionRecord>
    : PairForm<AlternateSubstitutionRecord, &AlternateSubstitutionRecord::targetGlyph,
               &AlternateSubstitutionRecord::alternateGlyphs>
{
};
// The list comes first in this record, unlike in the two above, and the order of the arguments
// decides the layout.
template <>
struct ScriptForm<LigatureSubstitutionRecord>
    : PairForm<LigatureSubstitutionRecord, &LigatureSubstitutionRecord::componentGlyphs,
               &LigatureSubstitutionRecord::ligatureGlyph>
{
};
// The input is a list of positions, each with a list of glyphs, so it becomes an array of arrays.
template <>
struct ScriptForm<ContextualSubstitutionRecord>
    : PairForm<ContextualSubstitutionRecord, &ContextualSubstitutionRecord::inputSequence,
               &ContextualSubstitutionRecord::sequenceLookups>
{
};

// A struct whose one field is a reference is laid out like the reference itself, so the slot is
// simply the array.
template <>
struct ScriptForm<GlyphIDSequence>
{
    using Type = ScriptingArrayPtr;
    static void Store(Type& slot, const GlyphIDSequence& sequence) { Put(slot, sequence.glyphs); }
};
// Four fields are more than PairForm takes, so the form is written out.
template <>
struct ScriptForm<ChainingContextualSubstitutionRecord>
{
    struct Type
    {
        // All four are lists, so each is one reference. Their order is the layout that the script
        // sees.
        ScriptingArrayPtr backtrackSequence, inputSequence, lookaheadSequence, sequenceLookups;
    };
    static void Store(Type& slot, const ChainingContextualSubstitutionRecord& record)
    {
        Put(slot.backtrackSequence, record.backtrackSequence);
        Put(slot.inputSequence, record.inputSequence);
        Put(slot.lookaheadSequence, record.lookaheadSequence);
        Put(slot.sequenceLookups, record.sequenceLookups);
    }
};

// The result of GetOpenTypeLayoutTable as the script lays it out: three references in this order.
struct ScriptTable
{
    ScriptingArrayPtr scripts, features, lookups;
};
} // namespace

// --- What each type of record has ---

template <class Record>
static ScriptingArrayPtr GetAll()
{
    // The native list is a temporary that lives until ToArray has converted it.
    return ToArray(GetAllRecords<Record>());
}

// Like GetAll, but for the records of one glyph, without a gathering step.
template <class Record>
static ScriptingArrayPtr GetOfGlyph(uint32_t glyph)
{
    return ToArray(GetRecordsOfGlyph<Record>(glyph));
}

/// Fills the array with as many records as it has room for.
template <class Record>
static int32_t Fetch(ScriptingArrayPtr array)
{
    // Takes no glyphs or lookup, as an earlier gathering call has settled which records these are.
    // Each type of record has its own instance, so the type must be the one that was gathered.
    const dynamic_array<Record> records = FetchRecords<Record>();
    // Neither side may be overrun. With 10 records and room for 8, the first 8 are stored; with
    // room for 12, the last 4 elements stay as they were.
    const size_t count = std::min<size_t>(records.size(), GetScriptingArrayLength(array));
    for (size_t i = 0; i < count; ++i)
        Put(GetScriptingArrayElements<typename ScriptForm<Record>::Type>(array)[i], records[i]);
    return kSuccess;
}

/// -1 stands for all lookups. One of another kind has none.
static int32_t GatherLigatures(GlyphList glyphs, int32_t lookupIndex, uint32_t& count)
{
    using Record = LigatureSubstitutionRecord;
    if (lookupIndex == -1)
        return GatherRecords<Record>(glyphs, count);
    // Looks into the one lookup, and reports a lookup of another kind by a result of its own.
    const int32_t result = GatherRecordsOfLookup<Record>(glyphs, lookupIndex, count);
    // The script isn't told of the other kind. Gathering for no glyphs takes its place and
    // supplies both the result and the count.
    return result != kOtherLookupKind ? result : GatherRecords<Record>({}, count);
}

// The names have to match the script's methods to the letter, as they are all that links the two
// sides. A kind of record has a call for everything, one or more that gather, and one that
// fetches; the type in the template argument must be the same in all of them.
static void BindSubstitutionCalls()
{
    BindInternalCall<&GetAll<SingleSubstitutionRecord>>(ENGINE "::GetAllSingleSubstitutionRecords");
    // Bound directly, so a lookup of another kind is reported to the script, unlike in
    // GatherLigatures.
    BindInternalCall<&GatherRecordsOfLookup<SingleSubstitutionRecord>>(
        ENGINE "::PopulateSingleSubstitutionRecordMarshallingArray_from_GlyphIndexes");
    BindInternalCall<&Fetch<SingleSubstitutionRecord>>(ENGINE "::GetSingleSubstitutionRecordsFromMarshallingArray");

    BindInternalCall<&GetAll<MultipleSubstitutionRecord>>(ENGINE "::GetAllMultipleSubstitutionRecords");
    BindInternalCall<&GatherRecordsOfLookup<MultipleSubstitutionRecord>>(
        ENGINE "::PopulateMultipleSubstitutionRecordMarshallingArray_from_GlyphIndexes");
    BindInternalCall<&Fetch<MultipleSubstitutionRecord>>(ENGINE "::GetMultipleSubstitutionRecordsFromMarshallingArray");

    BindInternalCall<&GetAll<AlternateSubstitutionRecord>>(ENGINE "::GetAllAlternateSubstitutionRecords");
    BindInternalCall<&GatherRecordsOfLookup<AlternateSubstitutionRecord>>(
        ENGINE "::PopulateAlternateSubstitutionRecordMarshallingArray_from_GlyphIndexes");
    BindInternalCall<&Fetch<AlternateSubstitutionRecord>>(ENGINE
                                                          "::GetAlternateSubstitutionRecordsFromMarshallingArray");

    BindInternalCall<&GetAll<LigatureSubstitutionRecord>>(ENGINE "::GetAllLigatureSubstitutionRecords");
    // Ligatures can be gathered from all lookups with this call or from a chosen one with the
    // next; Fetch below serves both.
    BindInternalCall<&GatherRecords<LigatureSubstitutionRecord>>(
        ENGINE "::PopulateLigatureSubstitutionRecordMarshallingArray");
    BindInternalCall<&GatherLigatures>(ENGINE "::PopulateLigatureSubstitutionRecordMarshallingArray_for_LookupIndex");
    BindInternalCall<&Fetch<LigatureSubstitutionRecord>>(ENGINE "::GetLigatureSubstitutionRecordsFromMarshallingArray");

    // Contextual records hold arrays within arrays, so getting all of them creates an object for
    // each position as well.
    BindInternalCall<&GetAll<ContextualSubstitutionRecord>>(ENGINE "::GetAllContextualSubstitutionRecords");
    BindInternalCall<&GatherRecordsOfLookup<ContextualSubstitutionRecord>>(
        ENGINE "::PopulateContextualSubstitutionRecordMarshallingArray_from_GlyphIndexes");
    BindInternalCall<&Fetch<ContextualSubstitutionRecord>>(ENGINE
                                                           "::GetContextualSubstitutionRecordsFromMarshallingArray");

    BindInternalCall<&GetAll<ChainingContextualSubstitutionRecord>>(ENGINE
                                                                    "::GetAllChainingContextualSubstitutionRecords");
    BindInternalCall<&GatherRecordsOfLookup<ChainingContextualSubstitutionRecord>>(
        ENGINE "::PopulateChainingContextualSubstitutionRecordMarshallingArray_from_GlyphIndexes");
    BindInternalCall<&Fetch<ChainingContextualSubstitutionRecord>>(
        ENGINE "::GetChainingContextualSubstitutionRecordsFromMarshallingArray");
}

// Follows the pattern of the substitutions. Pairs and marks also have calls that return the
// records of one glyph or a single record.
static void BindPositionCalls()
{
    // Single adjustments have no call for everything here, so scripts gather them by lookup and
    // then fetch them.
    BindInternalCall<&GatherRecordsOfLookup<GlyphAdjustmentRecord>>(
        ENGINE "::PopulateSingleAdjustmentRecordMarshallingArray_from_GlyphIndexes");
    BindInternalCall<&Fetch<GlyphAdjustmentRecord>>(ENGINE "::GetSingleAdjustmentRecordsFromMarshallingArray");

    BindInternalCall<&GetAll<GlyphPairAdjustmentRecord>>(ENGINE "::GetAllPairAdjustmentRecords");
    BindInternalCall<&GetOfGlyph<GlyphPairAdjustmentRecord>>(ENGINE "::GetPairAdjustmentRecords");
    BindInternalCall<&GetPairAdjustmentRecord>(ENGINE "::GetPairAdjustmentRecord_Injected");
    BindInternalCall<&GatherRecords<GlyphPairAdjustmentRecord>>(ENGINE
                                                                "::PopulatePairAdjustmentRecordMarshallingArray");
    BindInternalCall<&GatherRecordsOfLookup<GlyphPairAdjustmentRecord>>(
        ENGINE "::PopulatePairAdjustmentRecordMarshallingArray_for_LookupIndex");
    BindInternalCall<&Fetch<GlyphPairAdjustmentRecord>>(ENGINE "::GetPairAdjustmentRecordsFromMarshallingArray");

    // Kerning is gathered under the names of pair adjustments and has no fetching call of its own
    // here.
    BindInternalCall<&GatherKerning>(ENGINE "::PopulatePairAdjustmentRecordMarshallingArray_from_KernTable");
    BindInternalCall<&GatherKerningOfGlyph>(ENGINE "::PopulatePairAdjustmentRecordMarshallingArray_from_GlyphIndex");
    BindInternalCall<&GatherKerningOfNewGlyphs>(
        ENGINE "::PopulatePairAdjustmentRecordMarshallingArray_for_NewlyAddedGlyphIndexes");
    BindInternalCall<&GetKerning>(ENGINE "::GetGlyphPairAdjustmentRecord_Injected");

    // The two kinds of marks have the same set of calls, so a change to one list most likely
    // belongs in the other.
    BindInternalCall<&GetAll<MarkToBaseAdjustmentRecord>>(ENGINE "::GetAllMarkToBaseAdjustmentRecords");
    BindInternalCall<&GetOfGlyph<MarkToBaseAdjustmentRecord>>(ENGINE "::GetMarkToBaseAdjustmentRecords");
    BindInternalCall<&GetMarkRecord<MarkToBaseAdjustmentRecord>>(ENGINE "::GetMarkToBaseAdjustmentRecord_Injected");
    BindInternalCall<&GatherRecords<MarkToBaseAdjustmentRecord>>(
        ENGINE "::PopulateMarkToBaseAdjustmentRecordMarshallingArray");
    BindInternalCall<&GatherRecordsOfLookup<MarkToBaseAdjustmentRecord>>(
        ENGINE "::PopulateMarkToBaseAdjustmentRecordMarshallingArray_for_LookupIndex");
    BindInternalCall<&Fetch<MarkToBaseAdjustmentRecord>>(ENGINE "::GetMarkToBaseAdjustmentRecordsFromMarshallingArray");

    BindInternalCall<&GetAll<MarkToMarkAdjustmentRecord>>(ENGINE "::GetAllMarkToMarkAdjustmentRecords");
    BindInternalCall<&GetOfGlyph<MarkToMarkAdjustmentRecord>>(ENGINE "::GetMarkToMarkAdjustmentRecords");
    BindInternalCall<&GetMarkRecord<MarkToMarkAdjustmentRecord>>(ENGINE "::GetMarkToMarkAdjustmentRecord_Injected");
    BindInternalCall<&GatherRecords<MarkToMarkAdjustmentRecord>>(
        ENGINE "::PopulateMarkToMarkAdjustmentRecordMarshallingArray");
    BindInternalCall<&GatherRecordsOfLookup<MarkToMarkAdjustmentRecord>>(
        ENGINE "::PopulateMarkToMarkAdjustmentRecordMarshallingArray_for_LookupIndex");
    BindInternalCall<&Fetch<MarkToMarkAdjustmentRecord>>(ENGINE "::GetMarkToMarkAdjustmentRecordsFromMarshallingArray");
}

// Binds the calls for whole tables itself and leaves those for records to the two functions above.
// Without this call none of the methods named here is bound.
void BindOpenTypeCalls()
{
    // The result is a struct, which the script passes by reference and this call fills in place.
    BindInternalCall(ENGINE "::GetOpenTypeLayoutTable_Injected",
                     [](uint32_t table, ScriptTable& result)
                     {
                         // The table is taken once, so that all three lists come from the same
                         // reading and their indexes into each other agree.
                         const OTL_Table layout = GetOpenTypeLayoutTable(table);
                         Put(result.scripts, layout.scripts);
                         Put(result.features, layout.features);
                         Put(result.lookups, layout.lookups);
                     });
    // Has no parameter for the table and means the substitutions; scripts of the positions are
    // reached through the call above.
    BindInternalCall(ENGINE "::GetOpenTypeLayoutScripts",
                     [] { return ToArray(GetOpenTypeLayoutTable(kSubstitutionTable).scripts); });
    BindInternalCall(ENGINE "::GetOpenTypeLayoutFeatures",
                     [] { return ToArray(GetOpenTypeLayoutTable(kSubstitutionTable).features); });
    BindInternalCall<&GetOpenTypeLayoutLookups>(ENGINE "::GetOpenTypeLayoutLookups");
    BindSubstitutionCalls();
    BindPositionCalls();
}
