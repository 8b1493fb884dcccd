#include "Modules/WebRequest/CertificateHandler.h"
#include "Modules/WebRequest/Handlers/DownloadHandlerFile.h"
#include "Modules/WebRequest/Handlers/DownloadHandlerScript.h"
#include "Modules/WebRequest/Handlers/UploadHandlerFile.h"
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

void BindUploadHandlers()
{
    using Handler = NativeReceiver<UploadHandler>;

    BindInternalCall(NETWORKING "UploadHandler::Release",
                     [](Handler self)
                     {
                         if (self->GetRefCount() > 1) // a request may go on
                             self->KeepData();
                         self->Release();
                     });
    BindInternalCall(NETWORKING "UploadHandler::InternalGetContentType",
                     [](Handler self) { return core::string_ref(self->contentType); });
    BindInternalCall(NETWORKING "UploadHandler::InternalSetContentType",
                     [](Handler self, core::string_ref type) { self->contentType = type; });
    BindInternalCall(NETWORKING "UploadHandler::InternalGetProgress", [](Handler self) { return self->GetProgress(); });

    // Nothing asks these for their script object.
    BindInternalCall(NETWORKING "UploadHandlerRaw::Create",
                     [](ScriptingObjectPtr, const uint8_t* data, int32_t length)
                     {
                         return NewWithLabel<UploadHandlerRaw>(kMemWebRequest, kMemWebRequest,
                                                               std::span(data, size_t(std::max(length, 0))));
                     });
    BindInternalCall(
        NETWORKING "UploadHandlerFile::Create",
        [](ScriptingObjectPtr, core::string_ref path, ScriptingExceptionPtr* exception) -> UploadHandlerFile*
        {
            auto* const handler = NewWithLabel<UploadHandlerFile>(kMemWebRequest, kMemWebRequest);
            if (handler->Open(path))
                return handler;
            handler->Release();
            *exception = CreateArgumentException("Failed to open file %s", core::string(path).c_str());
            return nullptr;
        });
}

void BindCertificateHandlers()
{
    BindInternalCall<&CertificateHandler::Create>(NETWORKING "CertificateHandler::Create");
    BindInternalCall(NETWORKING "CertificateHandler::Release",
                     [](NativeReceiver<CertificateHandler> self) { self->Release(); });
}
