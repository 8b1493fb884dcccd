#include "Runtime/Shaders/Shader.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Mono/Plugins/ShaderCompilerExtensions.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <atomic>

REGISTER_NATIVE_CLASS(Shader, "Core")

RuntimeShader* Shader::s_ErrorRuntimeShader;
Shader* Shader::s_ErrorShader;
Shader* Shader::s_LoadingShader;
Shader* Shader::s_ClearShader;
int32_t Shader::s_GlobalMaximumLOD = INT32_MAX;

namespace
{
ProfilerMarker s_LoadDefaultShaders("Load Default Shaders", kProfilerLoading);
ProfilerMarker s_MainThreadCleanup("Shader.MainThreadCleanup", kProfilerLoading);
ProfilerMarker s_ParseThreaded("Shader.ParseThreaded", kProfilerLoading);
ProfilerMarker s_ParseMainThread("Shader.ParseMainThread", kProfilerLoading);

struct ShadersWithErrors
{
    explicit ShadersWithErrors(MemLabelId label) : instanceIDs(label) {}

    Mutex mutex;
    dynamic_array<int32_t> instanceIDs;
};
LazyStaticObject<ShadersWithErrors> s_ShadersWithErrors(kMemShader, "Rendering", "ShadersWithErrors");
LazyStaticObject<core::string> s_GlobalRenderPipeline(kMemShader, "Rendering", "GlobalRenderPipeline");

/// Call it before something changes that jobs read while they draw.
void WaitForRenderJobs()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->SyncRenderJobs();
}

template <class Function>
void ForEachShader(Function function)
{
    for (Shader* shader : FindAllObjects<Shader>())
        function(*shader);
}

/// The programs of all passes that a shader has itself.
template <class Function>
void ForEachStoredProgram(SerializedShader& shader, Function function)
{
    for (SerializedSubShader& subShader : shader.m_SubShaders)
        for (SerializedPass& pass : subShader.m_Passes)
            for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
                if (pass.m_Type == kPassTypeNormal && (pass.m_ProgramMask >> stage & 1) != 0)
                    function(pass.m_Programs[stage]);
}
} // namespace

Shader::Shader(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode)
    , m_RuntimeShader(s_ErrorRuntimeShader)
    , m_DeviceWork(label)
    , m_ParsedForm(NewWithLabel<SerializedShader>(label))
    , m_Dependencies(label)
    , m_KeywordSpace(label)
    , m_Batching(NewWithLabel<ShaderBatching>(label))
{
}

Shader::~Shader()
{
    DeleteWithLabel(m_BlobStore, GetMemoryLabel());
    DeleteWithLabel(m_ParsedForm, GetMemoryLabel());
    DeleteWithLabel(m_Batching, GetMemoryLabel());
}

void Shader::MainThreadCleanup()
{
    const ProfilerMarker::AutoSample sample(s_MainThreadCleanup);
    WaitForRenderJobs();
    if (m_RuntimeShader)
        m_RuntimeShader->ForgetOwner(*this); // others may go on using the passes
    SetRuntimeShader(nullptr);
    for (Shader** shader : {&s_ErrorShader, &s_LoadingShader, &s_ClearShader})
        if (*shader == this)
            *shader = nullptr;
    Material::DetachShaderFromAllMaterials(*this);
}

const char* Shader::GetName() const
{
    return m_ParsedForm->m_Name.empty() ? m_GivenName.c_str() : m_ParsedForm->m_Name.c_str();
}

// From the stored form to what is drawn with.

/// Takes over what is drawn with, and frees what was there before.
void Shader::SetRuntimeShader(RuntimeShader* shader)
{
    if (m_RuntimeShader && m_RuntimeShader != s_ErrorRuntimeShader)
        RuntimeShader::Destroy(m_RuntimeShader);
    m_RuntimeShader = shader;
}

void Shader::AwakeFromLoadThreaded()
{
    if (m_RuntimeShader == s_ErrorRuntimeShader)
    {
        m_RuntimeShader = nullptr;
        m_NeedsParse = true;
    }
    if (CurrentThread::IsMainThread())
        return;
    const ProfilerMarker::AutoSample sample(s_ParseThreaded);
    const ShaderDeviceWorkQueue::Collector collector(m_DeviceWork);
    BuildRuntimeShader();
}

void Shader::AwakeFromLoad(AwakeFromLoadMode)
{
    EnsureParsed();
    m_KeywordSpace.SyncWithGlobal(GetGlobalKeywordSpace().CopyNames());
}

void Shader::EnsureParsed()
{
    if (!m_NeedsParse && !m_WasBuiltOnLoadingThread && m_RuntimeShader)
        return;
    const ProfilerMarker::AutoSample sample(s_ParseMainThread);
    FinishLoad();
    UpdateSubShaderSelection();
}

void Shader::BuildRuntimeShader()
{
    SetRuntimeShader(nullptr);
    m_DeviceWork.Clear();
    if (m_ParsedForm->m_HasKeywordNames)
    {
        m_KeywordSpace.Clear();
        m_ParsedForm->RegisterDeclaredKeywords(m_KeywordSpace);
    }
    if (HasShaderCompilerExtensionKeywords())
    {
        for (const core::string& name : GetShaderCompilerExtensionKeywords())
            m_KeywordSpace.AddPluginKeyword(name);
        RebindParsedKeywords();
    }
    m_KeywordSpace.SyncWithGlobal(GetGlobalKeywordSpace().CopyNames());
    if (!m_ShaderIsBaked)
        m_Dependencies.clear();
    m_RuntimeShader = RuntimeShader::Create(*m_ParsedForm, *this);
    m_WasBuiltOnLoadingThread = true;
}

void Shader::FinishLoad()
{
    if (m_WasBuiltOnLoadingThread)
        m_DeviceWork.Flush();
    else
        BuildRuntimeShader();
    m_WasBuiltOnLoadingThread = false; // from here on other shaders may look at this one
    m_NeedsParse = false;

    const bool isUsable = m_RuntimeShader->Finish(*m_ParsedForm, *this);
    m_TextureStacks.Build(m_ParsedForm->m_PropInfo.m_Props);
    AnalyzeBatcherCompatibility();
    ForEachStoredProgram(*m_ParsedForm,
                         [](SerializedProgram& program) { program.m_PlayerSubPrograms.clear_dealloc(); });
    if (m_BlobStore && m_BlobStore->IsResident())
    {
        DeleteWithLabel(m_BlobStore, GetMemoryLabel());
        m_BlobStore = nullptr;
    }
    if (!isUsable)
        SetRuntimeShader(s_ErrorRuntimeShader);
}

/// Waits first: other shaders, whose passes this one uses, may be drawn with, and make their programs meanwhile.
void Shader::AnalyzeBatcherCompatibility()
{
    WaitForRenderJobs();
    AnalyzeShaderBatching(*this, *m_Batching);
}

void Shader::UpdateSubShaderSelection()
{
    if (IsSupported() || (m_RuntimeShader && this == s_ErrorShader))
        m_RuntimeShader->UpdateSubShaderSelection(this);
}

// --- Subshaders and passes ---

int32_t Shader::GetActiveSubShaderIndex() const
{
    return m_RuntimeShader ? m_RuntimeShader->GetActiveSubShaderIndex() : 0;
}

uint32_t Shader::GetPassCount() const
{
    return m_RuntimeShader ? m_RuntimeShader->GetActiveSubShader().GetPassCount() : 0;
}

void Shader::ResolvePassIndices(int32_t& subShader, int32_t& pass) const
{
    if (uint32_t(subShader) >= m_RuntimeShader->GetSubShaderCount())
    {
        subShader = m_RuntimeShader->GetActiveSubShaderIndex();
        pass = 0;
    }
    else if (uint32_t(pass) >= m_RuntimeShader->GetSubShader(subShader).GetPassCount())
    {
        pass = 0;
    }
}

int32_t Shader::FindSubShaderWithTag(int32_t tag, int32_t value) const
{
    for (uint32_t i = 0; m_RuntimeShader && i < m_RuntimeShader->GetSubShaderCount(); ++i)
    {
        const ShaderTagMap& tags = m_RuntimeShader->GetSubShader(i).GetTags();
        if (tags.Contains(tag) && tags.Get(tag) == value)
            return int32_t(i);
    }
    return -1;
}

ShaderPass* Shader::GetShadowCasterPass(int32_t subShader, int32_t& outPass, int32_t& outSubShader) const
{
    outPass = outSubShader = 0;
    const SubShader& used = m_RuntimeShader->GetSubShader(subShader);
    if (!used.CastsShadows())
        return nullptr;
    const int32_t caster = used.GetShadowCasterPass() != -1 ? subShader : m_RuntimeShader->GetShadowCasterSubShader();
    if (caster == -1)
        return nullptr;
    outSubShader = caster;
    outPass = m_RuntimeShader->GetSubShader(caster).GetShadowCasterPass();
    return &m_RuntimeShader->GetSubShader(caster).GetPass(outPass);
}

void Shader::CopyPassStateFrom(int32_t subShader, int32_t pass, const Shader& source)
{
    m_RuntimeShader->GetSubShader(subShader).GetPass(pass).GetState().CopyValuesFrom(
        source.m_RuntimeShader->GetActiveSubShader().GetPass(pass).GetState());
}

bool Shader::TestFirstPassDeviceState() const
{
    const ShaderState::DeviceStates* states = m_RuntimeShader->GetSubShader(0).GetPass(0).GetState().GetDeviceStates(0);
    return states && states->blend->sourceState.targets[0].writeMask == 0;
}

int32_t Shader::GetMaximumLOD() const
{
    return m_RuntimeShader ? m_RuntimeShader->GetMaximumLOD() : -1;
}

void Shader::SetMaximumLOD(int32_t maximum)
{
    if (!IsSupported() || maximum == m_RuntimeShader->GetMaximumLOD())
        return;
    WaitForRenderJobs();
    m_RuntimeShader->SetMaximumLOD(maximum, this);
}

// --- Properties ---

uint32_t Shader::GetPropertyCount() const
{
    return uint32_t(m_ParsedForm->m_PropInfo.m_Props.size());
}

int32_t Shader::FindPropertyIndex(core::string_ref name) const
{
    const dynamic_array<SerializedProperty>& properties = m_ParsedForm->m_PropInfo.m_Props;
    const auto found = std::find_if(properties.begin(), properties.end(),
                                    [name](const SerializedProperty& property) { return property.m_Name == name; });
    return found == properties.end() ? -1 : int32_t(found - properties.begin());
}

const SerializedProperty& Shader::GetPropertyInfo(uint32_t index) const
{
    return m_ParsedForm->m_PropInfo.m_Props[index];
}

// --- Keywords ---

ShaderKeywordSet Shader::MapGlobalKeywordState(const GlobalKeywordState& state, const ShaderKeywordSet* local) const
{
    ShaderKeywordSet keywords(m_KeywordSpace, kMemTempAlloc);
    m_KeywordSpace.ApplyGlobalState(state, keywords);
    if (local)
        keywords.Or(*local);
    return keywords;
}

void Shader::RebindParsedKeywords()
{
    ForEachStoredProgram(*m_ParsedForm,
                         [this](SerializedProgram& program)
                         {
                             program.m_KeywordStateMask.ResizeToSpace(m_KeywordSpace);
                             program.m_KeywordStateMask.Or(m_KeywordSpace.GetEngineSuppliedKeywords());
                         });
}

void Shader::MergeKeywords(const dynamic_array<core::string>& names)
{
    if (m_ParsedForm->m_HasKeywordNames)
        return;
    for (const core::string& name : names)
        m_KeywordSpace.FindOrAdd(name);
    m_KeywordSpace.SyncWithGlobal(GetGlobalKeywordSpace().CopyNames());
    RebindParsedKeywords();
    m_RuntimeShader->RebuildKeywordRemaps(*this);
}

void Shader::SyncKeywordSpaces(const dynamic_array<core::string>& names)
{
    WaitForRenderJobs();
    ForEachShader([&](Shader& shader) { shader.m_KeywordSpace.SyncWithGlobal(names); });
}

void Shader::RegisterExtraKeywords(const dynamic_array<core::string>& names)
{
    WaitForRenderJobs();
    const dynamic_array<core::string> globalNames = GetGlobalKeywordSpace().CopyNames();
    ForEachShader(
        [&](Shader& shader)
        {
            for (const core::string& name : names)
                shader.m_KeywordSpace.AddPluginKeyword(name);
            shader.RebindParsedKeywords();
            if (shader.m_RuntimeShader)
                shader.m_RuntimeShader->RebuildKeywordRemaps(shader);
            shader.m_KeywordSpace.SyncWithGlobal(globalNames);
        });
    Material::ResizeAllKeywordStates();
}

static std::atomic<bool> s_HavePluginsNewKeywords;

void Shader::NotifyPluginKeywordsAdded()
{
    if (CurrentThread::IsMainThread())
        RegisterExtraKeywords(GetShaderCompilerExtensionKeywords());
    else
        s_HavePluginsNewKeywords = true;
}

// --- Other shaders ---

Shader* Shader::GetDependency(core::string_ref role)
{
    const core::string* name = m_RuntimeShader ? m_RuntimeShader->FindDependency(role) : nullptr;
    return name && !name->empty() ? FindShaderForDependency(*name) : nullptr;
}

Shader* Shader::FindShaderForDependency(core::string_ref name)
{
    if (!m_ShaderIsBaked)
    {
        Shader* shader = GetShaderNameRegistry().FindShader(name);
        if (!shader)
            return nullptr;
        shader->EnsureParsed();
        if (!contains(m_Dependencies, PPtr<Shader>(shader)))
            m_Dependencies.push_back(PPtr<Shader>(shader));
        return shader;
    }
    const core::string_ref presentName = ShaderNameRegistry::GetPresentName(name);
    for (const PPtr<Shader>& dependency : m_Dependencies)
    {
        Shader* shader = dependency;
        if (!shader)
            continue;
        shader->EnsureParsed();
        if (name == shader->GetName() || presentName == shader->GetName())
            return shader;
    }
    return nullptr;
}

bool Shader::SplitUsePassName(core::string_ref text, core::string_ref& outShader, core::string_ref& outPass)
{
    const size_t slash = text.rfind('/');
    if (slash == core::string_ref::npos || slash == 0 || slash == text.size() - 1)
        return false;
    outShader = text.substr(0, slash);
    outPass = text.substr(slash + 1);
    return true;
}

// --- For all shaders ---

void Shader::SetGlobalMaximumLOD(int32_t maximum)
{
    if (maximum == s_GlobalMaximumLOD)
        return;
    WaitForRenderJobs();
    s_GlobalMaximumLOD = maximum;
    ForEachShader([](Shader& shader) { shader.UpdateSubShaderSelection(); });
}

const core::string& Shader::GetGlobalRenderPipeline()
{
    return *s_GlobalRenderPipeline;
}

void Shader::SetGlobalRenderPipeline(core::string_ref names)
{
    if (names == *s_GlobalRenderPipeline)
        return;
    WaitForRenderJobs();
    *s_GlobalRenderPipeline = names;
    ForEachShader([](Shader& shader) { shader.UpdateSubShaderSelection(); });
}

static Shader* LoadBuiltinShader(Shader*& shader, const char* name)
{
    if (!shader && CurrentThread::IsMainThread()) // materials that are being loaded go without
        shader = GetBuiltinResourceManager().GetResource<Shader>(name);
    return shader;
}

Shader* Shader::GetErrorShader()
{
    LoadBuiltinShader(s_ErrorShader, "Internal-ErrorShader.shader");
    if (!s_ErrorRuntimeShader)
    {
        if (s_ErrorShader && !s_ErrorShader->m_RuntimeShader)
            s_ErrorShader->m_RuntimeShader = RuntimeShader::CreateDefault();
        s_ErrorRuntimeShader = s_ErrorShader ? s_ErrorShader->m_RuntimeShader : RuntimeShader::CreateDefault();
    }
    return s_ErrorShader;
}

Shader* Shader::GetLoadingShader()
{
    return LoadBuiltinShader(s_LoadingShader, "Internal-Loading.shader");
}

Shader* Shader::GetClearShader()
{
    return LoadBuiltinShader(s_ClearShader, "Internal-Clear.shader");
}

void Shader::LoadDefaultShaders()
{
    const ProfilerMarker::AutoSample sample(s_LoadDefaultShaders);
    GetErrorShader();
}

void Shader::ClearDefaultShaders()
{
    s_ErrorShader = s_LoadingShader = s_ClearShader = nullptr;
}

void Shader::ReleaseErrorRuntimeShader()
{
    if (!s_ErrorRuntimeShader)
        return;
    ForEachShader(
        [](Shader& shader)
        {
            if (shader.m_RuntimeShader == s_ErrorRuntimeShader)
                shader.m_RuntimeShader = nullptr;
        });
    RuntimeShader::Destroy(std::exchange(s_ErrorRuntimeShader, nullptr));
    s_LoadingShader = s_ClearShader = nullptr;
}

void Shader::AddShaderWithErrors(const Shader& shader)
{
    const Mutex::AutoLock lock(s_ShadersWithErrors->mutex);
    s_ShadersWithErrors->instanceIDs.push_back(shader.GetInstanceID());
}

void Shader::HandleShaderErrors()
{
    if (s_HavePluginsNewKeywords.exchange(false))
        RegisterExtraKeywords(GetShaderCompilerExtensionKeywords());

    dynamic_array<int32_t> instanceIDs;
    {
        const Mutex::AutoLock lock(s_ShadersWithErrors->mutex);
        instanceIDs.swap(s_ShadersWithErrors->instanceIDs);
    }
    if (instanceIDs.empty())
        return;

    WaitForRenderJobs(); // which may take that lock, too
    for (const int32_t instanceID : instanceIDs)
    {
        Shader* shader = PPtr<Shader>(instanceID);
        if (!shader || !shader->IsSupported())
            continue;
        shader->m_RuntimeShader->RemoveUnsupportedSubShaders();
        if (shader->m_RuntimeShader->GetSubShaderCount() == 0)
            shader->SetRuntimeShader(s_ErrorRuntimeShader);
        shader->UpdateSubShaderSelection();
    }
}
