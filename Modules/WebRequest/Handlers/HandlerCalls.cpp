#include "Modules/WebRequest/Handlers/DownloadHandlerFile.h"
#include "Modules/WebRequest/Handlers/DownloadHandlerScript.h"
#include "Modules/WebRequest/WebRequestCalls.h"
#include "Runtime/Export/InternalCalls.h"

#define NETWORKING "QuarnEngine.Networking."

void BindDownloadHandlers()
{
    using Handler = NativeReceiver<DownloadHandler>;
    using FileHandler = NativeReceiver<DownloadHandlerFile>;

    BindInternalCall(NETWORKING "DownloadHandler::Release", [](Handler self) { self->Release(); });
    BindInternalCall(NETWORKING "DownloadHandler::IsDone", [](Handler self) { return self->IsDone(); });
    BindInternalCall(NETWORKING "DownloadHandler::GetErrorMsg", [](Handler self) { return self->GetErrorMessage(); });
    BindInternalCall(NETWORKING "DownloadHandler::GetContentType", [](Handler self) { return self->GetContentType(); });
    BindInternalCall(NETWORKING "DownloadHandler::InternalGetByteArray",
                     [](Held<DownloadHandler> self, int32_t& length, ScriptingExceptionPtr* exception) -> const uint8_t*
                     {
                         if (!self)
                         {
                             *exception =
                                 CreateNullReferenceExceptionFormat("DownloadHandler has already been destroyed");
                             return nullptr;
                         }
                         length = int32_t(self->GetDataLength());
                         return length > 0 ? self->GetData() : nullptr;
                     });

    BindInternalCall(NETWORKING "DownloadHandlerBuffer::Create",
                     [](ScriptingObjectPtr object)
                     {
                         auto* const handler = NewWithLabel<DownloadHandlerBuffer>(kMemWebRequest, kMemWebRequest);
                         handler->BindScriptingObject(object);
                         return handler;
                     });
    BindInternalCall(NETWORKING "DownloadHandlerScript::Create",
                     [](ScriptingObjectPtr object) { return DownloadHandlerScript::Create(object, nullptr); });
    BindInternalCall<&DownloadHandlerScript::Create>(NETWORKING "DownloadHandlerScript::CreatePreallocated");

    BindInternalCall(NETWORKING "DownloadHandlerFile::Create",
                     [](ScriptingObjectPtr object, core::string_ref path, bool append,
                        ScriptingExceptionPtr* exception) -> DownloadHandlerFile*
                     {
                         auto* const handler = NewWithLabel<DownloadHandlerFile>(kMemWebRequest, kMemWebRequest);
                         if (!handler->Open(path, append))
                         {
                             handler->Release();
                             *exception =
                                 CreateArgumentException("Failed to create file %s", core::string(path).c_str());
                             return nullptr;
                         }
                         handler->BindScriptingObject(object);
                         return handler;
                     });
    BindInternalCall(NETWORKING "DownloadHandlerFile::get_removeFileOnAbort",
                     [](FileHandler self) { return self->RemovesFileOnAbort(); });
    BindInternalCall(NETWORKING "DownloadHandlerFile::set_removeFileOnAbort",
                     [](FileHandler self, bool remove) { self->SetRemovesFileOnAbort(remove); });
}
