// The items of menus. An item belongs to the menu into which it was inserted.
#pragma once
#include <memory>
#include <string>

#include "menus/Menus.h"

// Points to a menu; becomes null when the menu is deleted.
class MenuLink {
public:
    MenuLink() = default;
    explicit MenuLink(BaseMenu* menu) { Set(menu); }
    MenuLink(const MenuLink& other) { Set(other.m_menu); }
    ~MenuLink() { Set(nullptr); }
    MenuLink& operator=(const MenuLink& other) {
        Set(other.m_menu);
        return *this;
    }
    MenuLink& operator=(BaseMenu* menu) {
        Set(menu);
        return *this;
    }
    BaseMenu* Get() const { return m_menu; }
    operator BaseMenu*() const { return m_menu; }
    BaseMenu* operator->() const { return m_menu; }

private:
    friend class BaseMenu;
    void Set(BaseMenu* menu) const;
    // Mutable, since deleting a menu also changes constant links.
    mutable BaseMenu* m_menu = nullptr;
    mutable const MenuLink *m_next = nullptr, **m_place = nullptr;  // the position in the list of the menu's links
};

enum MenuItemFlags : uint32_t {
    kItemEnabled = 0x1,
    kItemChecked = 0x2,
    kItemPlain = 0x4,        // a picture without a background and a frame
    kItemSelected = 0x8,     // a picture in front of a filled frame
    kItemRarelyUsed = 0x10,  // hidden while menus are abbreviated
    kItemPromoted = 0x20,    // was rarely used until it was chosen
    kItemSeparator = 0x40,
    kItemFlagBit7 = 0x80,
    kItemHidesShortcut = 0x100,
    kSeparatorHidden = 0x200,
};
// How an item is drawn. These bits are combined with those of the flags, but never stored there.
enum MenuItemLook : uint32_t {
    kLookPressed = 0x2000000,     // a title on which the mouse is pressed
    kLookOverOthers = 0x4000000,  // the item must paint its background
    kLookMono = 0x8000000,
    kLookUpArrow = 0x10000000,
    kLookDownArrow = 0x20000000,
    kLookExpands = 0x40000000,
    kLookHighlighted = 0x80000000,
};

// Copies user data, called with (0, data, &copy), or frees them, called with (1, data, null).
using MenuUserDataProc = void (*)(int32_t request, uint64_t data, uint64_t* copy);

class BaseMenuItem {
public:
    BaseMenuItem(ConstPStr name, uint64_t itemID);
    virtual ~BaseMenuItem();
    BaseMenuItem& operator=(const BaseMenuItem&) = delete;
    virtual BaseMenuItem* Clone() const = 0;

    BaseMenu* GetMenu() const { return m_menu; }  // null when it isn't in a menu
    void SetMenu(BaseMenu* menu) { m_menu = menu; }
    int32_t GetMenuID() const { return m_menuID; }
    void SetMenuID(int32_t id) { m_menuID = id; }
    uint64_t GetItemID() const { return m_itemID; }
    void SetItemID(uint64_t id) { m_itemID = id; }
    uint32_t GetCommand() const { return More().command; }
    void SetCommand(uint32_t command) { MakeMore().command = command; }

    // These are null when the item has no such text.
    ConstPStr GetName() const { return AsPStr(m_name); }
    ConstPStr GetTag() const;  // members of a group have the tag of its first item
    ConstPStr GetAltTag() const { return AsPStr(More().altTag); }
    uint32_t GetTagHash() const;
    bool HasName() const { return m_name.size() > 1; }
    static constexpr int32_t kNameHasMarks = -1;
    virtual void SetName(ConstPStr name, int32_t mnemonic = kNameHasMarks);
    virtual void SetTag(ConstPStr tag);
    void SetAltTag(ConstPStr tag) { Assign(tag, &MakeMore().altTag); }

    uint32_t GetFlags() const { return m_flags; }
    void SetFlags(uint32_t flags) { m_flags = flags; }
    bool GetFlag(uint32_t flag) const { return m_flags & flag; }
    void SetFlag(uint32_t flag, bool on) { m_flags = on ? m_flags | flag : m_flags & ~flag; }
    bool IsEnabled() const { return GetFlag(kItemEnabled); }
    void SetEnabled(bool on) { SetFlag(kItemEnabled, on && !IsSeparator()); }
    bool IsChecked() const { return GetFlag(kItemChecked); }
    virtual void SetChecked(bool on) { SetFlag(kItemChecked, on); }
    bool IsSeparator() const { return GetFlag(kItemSeparator); }
    virtual void SetSeparator(bool on) { SetFlag(kItemSeparator, on); }
    bool IsRarelyUsed() const;  // true only while such items are hidden
    void SetRarelyUsed(bool on) { SetFlag(kItemRarelyUsed, on); }
    bool IsVisible() const { return !IsSeparator() || !GetFlag(kSeparatorHidden); }
    bool IsSelectable() const;                   // false for a submenu without items
    uint32_t GetMark() const { return m_mark; }  // an image; 0: no mark, or the check mark
    void SetMark(uint32_t mark) { m_mark = mark; }

    const MenuShortcut* GetShortcut() const { return &More().shortcut; }
    bool ShowsShortcut() const { return GetShortcut()->virtualKey && !GetFlag(kItemHidesShortcut); }
    void SetShortcut(const MenuShortcut* shortcut) { MakeMore().shortcut = *shortcut; }
    BaseMenu* GetSubMenu() const { return More().submenu; }
    // The submenu isn't owned; one that leads back here is refused.
    void SetSubMenu(BaseMenu* submenu);
    BaseMenu* GetLinkMenu() const { return More().linkMenu; }  // the menu with the item that this one stands for
    void SetLinkMenu(BaseMenu* menu) { MakeMore().linkMenu = menu; }
    BaseMenu* DetachSubMenu(const BaseMenu* menu);  // removes it, and returns the remaining submenu
    // First item of a group: the number of its items; others: the distance back to it.
    int32_t GetGroupOffset() const { return m_groupOffset; }
    void SetGroupOffset(int32_t offset) { m_groupOffset = offset; }

    uint64_t GetUserData() const { return More().userData; }
    void SetUserData(uint64_t data, MenuUserDataProc procedure);
    const void* GetData() const { return GetDataSize() ? More().data.data() : nullptr; }
    size_t GetDataSize() const { return More().data.size(); }
    uint32_t GetDataType() const { return More().dataType; }
    // Stores a copy of the bytes; null removes them. With type 'MKey' they are a second shortcut.
    void SetData(const void* data, size_t size, uint32_t type);

    virtual void CopyAttributes(const BaseMenuItem& other);
    struct MatchBy {
        bool id = false, submenu = false, name = false, tag = false;
    };
    bool Matches(const BaseMenuItem* other, MatchBy by) const;
    virtual int32_t GetHeight() const = 0;
    virtual void Draw(const Rect* r, uint32_t look) = 0;

protected:
    BaseMenuItem(const BaseMenuItem& other);

private:
    // The text after a byte with its length; empty when there is none. Short texts need no memory of their own.
    using Text = std::string;
    static ConstPStr AsPStr(const Text& text) {
        return text.empty() ? nullptr : reinterpret_cast<ConstPStr>(text.data());
    }
    static void Assign(ConstPStr text, Text* out);
    const BaseMenuItem* TagOwner() const;

    struct Extras {  // fields that most items of long lists don't need
        Text tag, altTag, data;
        uint32_t tagHash = 0, command = 0, dataType = 0;
        MenuShortcut shortcut = {};
        MenuLink submenu, linkMenu;
        uint64_t userData = 0;
        MenuUserDataProc userDataProc = nullptr;
    };
    static const Extras kNoExtras;
    const Extras& More() const { return m_extras ? *m_extras : kNoExtras; }
    Extras& MakeMore() {
        if (!m_extras) m_extras = std::make_unique<Extras>();
        return *m_extras;
    }

    BaseMenu* m_menu = nullptr;
    uint64_t m_itemID;
    Text m_name;
    std::unique_ptr<Extras> m_extras;
    uint32_t m_flags = kItemEnabled, m_mark = 0;
    int32_t m_menuID = 0, m_groupOffset = 0;
};

int32_t MenuFindItemPos(const BaseMenu* menu, const BaseMenuItem* item);  // -1: not in this menu
bool MenuContainsMatchingItem(const BaseMenu* menu, const BaseMenuItem& item, bool deep, BaseMenuItem::MatchBy by);

struct RowColors;

// A row of a list, or a title in a bar.
class ListMenuItem final : public BaseMenuItem {
public:
    ListMenuItem(ConstPStr name, uint64_t itemID, ConstPStr tag, const void* data = nullptr, size_t dataSize = 0,
                 uint32_t dataType = 0, bool checked = false);
    BaseMenuItem* Clone() const override { return new ListMenuItem(*this); }

    void SetName(ConstPStr name, int32_t mnemonic = kNameHasMarks) override;
    void SetTag(ConstPStr tag) override;
    void SetChecked(bool on) override;
    void SetSeparator(bool on) override;
    void CopyAttributes(const BaseMenuItem& other) override;
    int32_t GetHeight() const override;
    void Draw(const Rect* r, uint32_t look) override;

    int32_t GetMnemonicPos() const { return m_mnemonicPos; }     // position in the name, from 1; 0: none
    uint32_t GetMnemonicChar() const { return m_mnemonicChar; }  // in upper case, like the characters of keys
    int32_t GetListValue() const { return m_listValue; }         // for the caller
    void SetListValue(int32_t value) { m_listValue = value; }
    int32_t TextWidth(int32_t font) const;

private:
    ListMenuItem(const ListMenuItem&) = default;

    void DrawContent(const Rect& r, const RowColors& colors, bool gray);
    void DrawTitle(const Rect& r, uint32_t color);
    void DrawSeparator(const Rect& r);
    void DrawCheckMark(const Rect& column, const RowColors& colors);
    void DrawMnemonic(Point text, uint32_t color);

    int32_t m_mnemonicPos = 0, m_listValue = -1;
    uint32_t m_mnemonicChar = 0;
    mutable int32_t m_width = -1, m_widthFont = -1;  // the width of the name; -1: not measured yet
};

// Reports items of another kind, and answers null for them.
ListMenuItem* AsListMenuItem(BaseMenuItem* item);
