/* Shared variables as projects configure and deploy them. A variable is a handle with references: whoever makes one
 * holds the first. Results are error codes: 0x8ABC701C for a handle that isn't in use, 0x8ABC700A for a setting that
 * there is not.
 *
 *     LStrHandle type = NULL;
 *     if (!zd_variable_GetVarTypeName(refnum, &type)) printf("%.*s\n", (*type)->cnt, (*type)->str);
 */
#ifndef QXRT_VARIABLES_H
#define QXRT_VARIABLES_H

#include "qxrt/Paths.h"
#include "qxrt/Variant.h"

QX_EXPORT MgErr zd_variable_VarHandleAddRef(uint32_t variable);
QX_EXPORT MgErr zd_variable_VarHandleRelease(uint32_t variable, uint8_t* last); /* last may be null */
QX_EXPORT MgErr zd_variable_Delete(uint32_t variable);                          /* removes all of its references, too */
QX_EXPORT MgErr zd_variable_SetName(uint32_t variable, LStrHandle name);
/* Give texts; a null handle is replaced by a new one. */
QX_EXPORT MgErr zd_variable_GetVarTypeName(uint32_t variable, LStrHandle* name);
/* Key: such as "Logging:LogData". */
QX_EXPORT MgErr zd_variable_GetAttribute(uint32_t variable, const char* key, LStrHandle* text);
QX_EXPORT MgErr zd_variable_ValidateAttributes(uint32_t variable);
QX_EXPORT MgErr zd_variable_GetVariableQX(uint32_t variable,
                                          QxVariant** value); /* gives the initial value, in the variable's type */
QX_EXPORT MgErr zd_variable_IsValidCombo(uint32_t variable, const TDImpPtr* type, uint8_t* valid);
QX_EXPORT MgErr zd_variable_SingleVariable(uint32_t variable, uint8_t* single);
/* For types of variables that want to know about changes. No type does. */
QX_EXPORT void zd_variable_OnVariableChange(uint32_t variable, uint64_t a, uint64_t b, uint64_t c);
QX_EXPORT void zd_variable_OnFeaturePackChanging(uint32_t variable, uint64_t a, uint64_t b, uint64_t c);
QX_EXPORT void zd_variable_OnFeaturePackChanged(uint32_t variable, uint64_t a, uint64_t b, uint64_t c);
QX_EXPORT MgErr zd_variable_BuildAssemblyResource(uint32_t variable); /* no type supports it: always 53 */
/* Gives the VI that edits the settings of a feature pack. */
QX_EXPORT MgErr zd_variable_GetFeaturePackVI(LStrHandle pack, Path* vi);

/* *type: 0 not deployed, 1 to the network's engine, 2 to the engine of I/O scans. */
QX_EXPORT MgErr zd_variable_GetDeployType(uint32_t variable, uint32_t* type);
/* Deploys variables below a path such as \\host\process. providerKey: the registered callback that finds the project
 * items to which variables are bound. */
QX_EXPORT MgErr zd_variable_DeployMultiple(const uint32_t* variables, uint32_t count, const char* parentURL,
                                           const char* providerKey);
/* formerNames: the names by which the variables were deployed; null or empty when the name hasn't changed. */
QX_EXPORT MgErr zd_variable_UnDeployMultiple(const uint32_t* variables, uint32_t count, const char* parentURL,
                                             const char* const* formerNames);
/* The callback gives the URL for the path of a project item, or an empty text. Registering null removes it. */
typedef MgErr (*VariableProviderProc)(const char* projectPath, LStrHandle* url);
QX_EXPORT MgErr zd_variable_RegisterProviderCallback(const char* key, VariableProviderProc provider);
QX_EXPORT void* zd_variable_GetUtilityInterface(void); /* gives UtilityInterface, for controllers */

/* The settings of a variable in the property bag of a project's or library's item; 1 for a bag that a module
 * implements itself. The first function makes a variable of them. The second one writes all settings, whichever are
 * named. The third one converts the settings of an older release to a version. For the UI thread. */
QX_EXPORT MgErr zd_variable_PropertyBagToVariable(void* bag, uint32_t* variable);
QX_EXPORT MgErr zd_variable_VariableToPropertyBag(uint32_t variable, void* bag, const uint32_t* names, uint32_t count);
QX_EXPORT MgErr zd_variable_MutatePropertyBag(void* bag, uint32_t version);

/* The library of network variables calls these for variables that controls are bound to, on any thread: with a new
 * value as flex data, up to its end; with a status, from 1 not connected, 2 connected, 4 failed, 5 connecting; with the
 * bits of the quality. They answer at once. */
QX_EXPORT MgErr OnVBXDataUpdate(uint32_t binding, const void* data, const void* end);
QX_EXPORT MgErr OnVBXStatusUpdate(uint32_t binding, uint32_t status, uint32_t error);
QX_EXPORT MgErr OnVBXQualityUpdate(uint32_t binding, uint32_t quality);

/* For closed libraries: the address of a value's plain data. A text is an array of bytes; null for null arguments,
 * and for an array without memory. */
QX_EXPORT void* SharedVariableRTSharedGetDataPtr(ConstQxVariantRef variant, uint32_t* bytes, uint32_t* elementBytes,
                                                 void** block);
/* Converts the source's value to the target's type; the result belongs to one of the two. 0x8BBB004B when it can't
 * be converted. */
QX_EXPORT MgErr SharedVariableRTSharedConvertAndGetDataPtr(QxVariant* target, ConstQxVariantRef source, void** data,
                                                           uint32_t* bytes);

#endif
